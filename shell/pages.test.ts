import { mkdtempSync, readdirSync, truncateSync, writeFileSync } from 'node:fs'
import { get } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, expect, test } from 'vitest'
import { mediaAddress } from './media'
import { servePages } from './pages'

const { server, port } = await servePages()
afterAll(() => server.close())

const ask = (path: string, range?: string) =>
  new Promise<[number | undefined, string, string | undefined]>((resolve, reject) => {
    const headers = { host: 'mensaro.localhost', ...(range && { range }) }
    get({ host: '127.0.0.1', port, path, headers }, (response) => {
      const { statusCode, headers } = response
      text(response).then((body) => resolve([statusCode, body, headers['content-range']]), reject)
    }).on('error', reject)
  })

const video = join(mkdtempSync(join(tmpdir(), 'mensaro-media-')), '菜 品#1.mp4')
writeFileSync(video, '0123456789')

test.each([
  [undefined, 200, '0123456789', undefined],
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=7-99', 206, '789', 'bytes 7-9/10'],
  ['bytes=-3', 206, '789', 'bytes 7-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
])('a video from disk, asked for %s', async (range, ...answer) => {
  expect(await ask(new URL(mediaAddress(video)).pathname, range)).toEqual(answer)
})

test.runIf(process.platform === 'linux')(
  'a request that is broken off leaves no file open',
  async () => {
    const film = `${video}.long.mp4`
    writeFileSync(film, '')
    truncateSync(film, 2 ** 28)
    const { pathname: path } = new URL(mediaAddress(film))
    const openFiles = () => readdirSync('/proc/self/fd').length
    const before = openFiles()
    for (let seek = 0; seek < 20; seek++) {
      const request = { host: '127.0.0.1', port, path, headers: { host: 'mensaro.localhost' } }
      await new Promise((resolve) => get(request, (response) => resolve(response.destroy())))
    }
    await expect.poll(openFiles).toBeLessThanOrEqual(before)
  },
)

test.each(['/media/unknown/菜', '/../package.json', '/..%2f..%2fpackage.json', '/%00', '/%'])(
  'nothing else on the disk can be reached: %s',
  async (path) => {
    const [status, body] = await ask(encodeURI(path).replaceAll('%25', '%'))
    expect([400, 404]).toContain(status)
    expect(body).toBe('')
  },
)
