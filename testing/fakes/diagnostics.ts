import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'

export interface Upload {
  path: string
  /** The form's fields in their order; a file as its name and content. */
  form: [name: string, value: string | { file: string; text: string }][]
}

/** The maker's diagnostics service on loopback; `MENSARO_SERVICE_URL` leads the host here. */
export async function startFakeDiagnostics() {
  const requests: (Upload | { path: string; json: unknown })[] = []
  /** Replaces the reply to every request; `silence` never answers, `stall` stops after the head. */
  const answers = { body: undefined as string | undefined, status: 200 }
  const data = { online: true, public_ip: '203.0.113.7', server_time: 1_798_239_600_000 }

  const server = createServer(async (request, response) => {
    const body = await buffer(request)
    const type = request.headers['content-type']!
    if (type === 'application/json') {
      requests.push({ path: request.url!, json: body.length ? JSON.parse(String(body)) : null })
    } else {
      const form = await new Response(body, { headers: { 'Content-Type': type } }).formData()
      const fields = [...form].map(async ([name, value]): Promise<Upload['form'][number]> => {
        if (typeof value === 'string') return [name, value]
        return [name, { file: value.name, text: await value.text() }]
      })
      requests.push({ path: request.url!, form: await Promise.all(fields) })
    }
    if (answers.body === 'silence') return
    response.statusCode = answers.status
    if (answers.body === 'stall') response.write('{')
    else response.end(answers.body ?? JSON.stringify({ code: 200, message: 'ok', data }))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    answers,
    close() {
      server.closeAllConnections()
      return new Promise((resolve) => server.close(resolve))
    },
  }
}
