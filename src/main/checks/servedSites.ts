/**
 * Folders served read-only on this computer: the built-in browser shows only what comes over HTTP. Any user of the computer
 * can reach the port, so a site has a name that nobody else knows, and answers to that alone.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { open, realpath, stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { extname, join, relative, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { isWithin } from '../files/isWithin'

type Site = { readonly server: Server; readonly url: string }

/** By the folder as it was asked for. */
const sites = new Map<string, Promise<Site>>()

/** The address at which a folder is served. */
export const serveFolder = async (folder: string): Promise<string> => {
  const site = sites.get(folder) ?? startSite(folder)
  sites.set(folder, site)
  try {
    return (await site).url
  } catch (error) {
    if (sites.get(folder) === site) sites.delete(folder)
    throw error
  }
}

/** Closes the sites of a folder and of those within it, or without a folder all of them. */
export const closeSites = async (within?: string): Promise<void> => {
  const closing = [...sites].filter(([folder]) => within === undefined || isWithin(within, folder))
  for (const [folder] of closing) sites.delete(folder)
  // One that never started needs no closing.
  await Promise.allSettled(closing.map(async ([, site]) => (await site).server.close().closeAllConnections()))
}

const LOOPBACK = '127.0.0.1'

const startSite = async (folder: string): Promise<Site> => {
  const root = await realpath(folder)
  // Browsers look for every such name on this computer, without asking anybody.
  const name = `${randomBytes(16).toString('hex')}.localhost`
  // Mostly the browser has gone on to another page in the middle of a file.
  const server = createServer(
    (request, response) => void answer(root, name, request, response).catch(() => response.destroy()),
  )
  await once(server.listen(0, LOOPBACK), 'listening')
  const address = server.address()
  if (typeof address !== 'object' || !address) throw new Error("The preview's server has no port.")
  return { server, url: `http://${name}:${address.port}/` }
}

const answer = async (
  root: string,
  name: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> => {
  const path = pathOf(request)
  if (path === undefined) return void response.writeHead(400).end('Bad request')
  const isOurs = request.headers.host === `${name}:${request.socket.localPort}`
  const file = isOurs ? await fileFor(root, path) : undefined
  const opened = file && (await open(file).catch(() => undefined))
  if (!file || !opened) return void response.writeHead(404).end('Not found')
  const type = CONTENT_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
  response.writeHead(200, {
    'content-type': type,
    'cache-control': 'no-store',
    // Other sites would be told the name with each picture that they are asked for.
    'referrer-policy': 'same-origin',
  })
  return pipeline(opened.createReadStream(), response)
}

const pathOf = ({ url = '' }: IncomingMessage): string | undefined => {
  try {
    return decodeURIComponent(url.replace(/\?.*/s, ''))
  } catch {
    return undefined // A malformed escape.
  }
}

const INDEX = 'index.html'

/** An address that names no file gets the main page, as a site of one page expects. */
const fileFor = async (root: string, path: string): Promise<string | undefined> => {
  const named = join(root, path)
  if (!isPublic(root, named)) return undefined
  for (const candidate of [named, join(named, INDEX), join(root, INDEX)]) {
    if (!(await stat(candidate).catch(() => undefined))?.isFile()) continue
    const real = await realpath(candidate)
    return isPublic(root, real) ? real : undefined
  }
  return undefined
}

/** A plain site is served from the project's own folder, where dot files hold secrets, the history and the board. */
const isPublic = (root: string, path: string): boolean =>
  isWithin(root, path) &&
  relative(root, path)
    .split(sep)
    .every(part => !part.startsWith('.') || part === '.well-known')

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
}
