import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { appDir, isPackaged } from './build'
import { MEDIA_PATH, mediaFile } from './media'

const HOST = 'mensaro.localhost'

/** Pages come from the development server in a development run, and where it is asked for. */
export const fromDevServer = !isPackaged || process.env.NODE_ENV === 'development'

/** The one origin whose pages may reach the host. */
export const pagesOrigin = fromDevServer ? 'http://localhost:5273' : `http://${HOST}`

export const BRIDGE_ADDRESS = `ws://${HOST}/bridge`

const NEW_PAGE = `http://${HOST}/new/`

/** The empty page of a new window; being ours, it lets the browser keep its process. */
export const newPageAddress = (number: number): string => NEW_PAGE + number
export const isNewPage = (address: string): boolean => address.startsWith(NEW_PAGE)

export const pagesDir = join(appDir, 'dist', 'pages')

const mediaTypes: Record<string, string> = {
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mov': 'video/quicktime',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.ogg': 'video/ogg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wav': 'audio/wav',
  '.webm': 'video/webm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

// Pictures and videos may come from anywhere; code, and any other talk, only from the host.
const contentPolicy = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' http: https: data: blob:",
  "media-src 'self' http: https: data: blob:",
  "font-src 'self' data:",
  `connect-src 'self' ${BRIDGE_ADDRESS}`,
  "worker-src 'self' blob:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')

/** The bytes that a request asks for, null when there are none to give. */
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | null {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (!first && !last) return { start: 0, end: size - 1 }
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start <= end ? { start, end } : null
}

/** The file behind an address: a page's own, or a picture or video that the host has named. */
function fileOf(path: string): string | undefined {
  if (path.startsWith(MEDIA_PATH)) return mediaFile(path)
  const file = join(pagesDir, path.endsWith('/') ? `${path}index.html` : path)
  return file.startsWith(pagesDir + sep) ? file : undefined
}

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const refuse = (status: number) => void response.writeHead(status).end()
  // Another name that leads here is a foreign page's trick to be taken for ours.
  if (request.headers.host !== HOST) return refuse(403)
  if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(405)
  const path = decodeURIComponent(new URL(request.url ?? '/', pagesOrigin).pathname)
  if (isNewPage(`http://${HOST}${path}`)) {
    response.setHeader('Content-Type', mediaTypes['.html'])
    // What the task bar shows until the window's page has come.
    return void response.end('<title>Lumeno餐饮管理</title><link rel="icon" href="/icon.svg">')
  }
  const file = fileOf(path)
  const found = file === undefined ? undefined : await stat(file).catch(() => undefined)
  if (!file || !found?.isFile()) return refuse(404)
  const range = rangeOf(request.headers.range, found.size)
  if (!range && found.size > 0) {
    response.setHeader('Content-Range', `bytes */${found.size}`)
    return refuse(416)
  }
  const { start, end } = range ?? { start: 0, end: -1 }
  response.writeHead(request.headers.range && range ? 206 : 200, {
    'Content-Type': mediaTypes[extname(file).toLowerCase()] ?? 'application/octet-stream',
    'Content-Length': end - start + 1,
    'Accept-Ranges': 'bytes',
    'Content-Security-Policy': contentPolicy,
    'X-Content-Type-Options': 'nosniff',
    'Referrer-Policy': 'no-referrer',
    // Built files carry a digest in their names.
    'Cache-Control': path.includes('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
    ...(request.headers.range && { 'Content-Range': `bytes ${start}-${end}/${found.size}` }),
  })
  if (request.method === 'HEAD' || end < start) return void response.end()
  // Whichever end breaks off takes the other along: seeking in a video must not leave its file open.
  await pipeline(createReadStream(file, { start, end }), response).catch(() => {})
}

/** Serves the pages on a free port of this machine, which only the browser's host rule names. */
export async function servePages(): Promise<{ server: Server; port: number }> {
  const server = createServer((request, response) => {
    response.on('error', () => {})
    answer(request, response).catch(() => response.writeHead(400).end())
  })
  server.on('clientError', (_, socket) => socket.destroy())
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  server.on('error', (error) => console.error('页面服务出错:', error))
  return { server, port: (server.address() as AddressInfo).port }
}

/** Whether a socket request comes from one of our pages. */
export const isFromOurPage = ({ headers, url }: IncomingMessage): boolean =>
  headers.host === HOST && headers.origin === pagesOrigin && url === '/bridge'
