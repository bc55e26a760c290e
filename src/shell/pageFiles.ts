/*
 * Answers GET and HEAD requests for files below one root folder. The URL's path becomes a file
 * name, which has to stay below the root and have a listed extension; then a single open handle
 * gives the size, the tag and the bytes. Refusals end the response here, while a read that breaks
 * off rejects to the caller.
 */
import fs from 'node:fs'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { decodePath, refuse } from './answers'
import type { Serve } from './pageServer'

/**
 * Doubles as the list of what may be served: a file whose extension is missing here gets a 404
 * even if it exists.
 */
const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
}

/** The one policy of the app's own pages: their code comes from the app alone. */
const CONTENT_SECURITY_POLICY = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: https: http:",
  "media-src 'self' data: blob: https:",
  "font-src 'self' data:",
  "connect-src 'self' data: blob:",
  "worker-src 'self' blob:",
  "frame-src 'self' data: blob: http://*.localhost",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')

/** Serves the built pages. Files below "assets" have a hash in their names and never change. */
export function createPageFiles(root: string): Serve {
  return async (request, response, url) => {
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 405)
    const name = decodePath(url.pathname)
    const file = name === null ? root : path.join(root, name === '/' ? 'index.html' : name)
    const type = TYPES[path.extname(file)]
    // path.join has resolved any ".." by now: with the root /a/pages, the name "/../b.html" has
    // become /a/b.html and fails. The separator keeps out a neighbour such as /a/pages2, and a
    // null name, left as the bare root, fails too. The root has to come normalized and without a
    // trailing slash.
    if (!file.startsWith(root + path.sep) || !type) return refuse(response, 404)
    const handle = await fs.promises.open(file).catch(() => null) // missing: answered below
    if (!handle) return refuse(response, 404)
    try {
      const stat = await handle.stat()
      const tag = `"${stat.size.toString(36)}-${stat.mtimeMs.toString(36)}"`
      const headers = {
        'content-type': type,
        'x-content-type-options': 'nosniff',
        'cache-control': url.pathname.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
        etag: tag,
        ...(type.startsWith('text/html') && { 'content-security-policy': CONTENT_SECURITY_POLICY }),
      }
      if (request.headers['if-none-match'] === tag) return void response.writeHead(304, headers).end()
      response.writeHead(200, { ...headers, 'content-length': stat.size })
      // The stream leaves the handle open because the finally block closes it; awaiting the
      // pipeline keeps that from happening before the last byte.
      if (request.method === 'HEAD') response.end()
      else await pipeline(handle.createReadStream({ autoClose: false }), response)
    } finally {
      await handle.close()
    }
  }
}
