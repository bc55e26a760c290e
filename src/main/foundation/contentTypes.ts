/*
 * Finds the content type for a file by its extension, and adds the charset where the type is text.
 */
import path from 'node:path'

const TYPES: Readonly<Record<string, string>> = {
  ...{ '.html': 'text/html', '.htm': 'text/html', '.xhtml': 'application/xhtml+xml', '.css': 'text/css' },
  ...{ '.js': 'text/javascript', '.mjs': 'text/javascript', '.json': 'application/json', '.map': 'application/json' },
  ...{ '.svg': 'image/svg+xml', '.png': 'image/png', '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.gif': 'image/gif' },
  ...{ '.webp': 'image/webp', '.avif': 'image/avif', '.ico': 'image/x-icon', '.bmp': 'image/bmp' },
  ...{ '.woff': 'font/woff', '.woff2': 'font/woff2', '.ttf': 'font/ttf', '.otf': 'font/otf' },
  ...{ '.mp4': 'video/mp4', '.webm': 'video/webm', '.mov': 'video/quicktime' },
  ...{ '.mp3': 'audio/mpeg', '.wav': 'audio/wav', '.ogg': 'audio/ogg', '.m4a': 'audio/mp4' },
  ...{ '.pdf': 'application/pdf', '.wasm': 'application/wasm', '.xml': 'text/xml', '.txt': 'text/plain' },
}

/** How a page gets a file, by the end of its name. */
export function contentTypeOf(file: string, unknown = 'application/octet-stream'): string {
  // "A.PNG" is found as ".png". A name without an extension, which ".html" alone is too, gets
  // `unknown`.
  const type = TYPES[path.extname(file).toLowerCase()] ?? unknown
  // Also covers JSON and types ending in "xml", such as application/xhtml+xml, and an `unknown` of
  // the caller's that fits; SVG stays without a charset.
  return /^text\/|json|xml$/.test(type) && type !== 'image/svg+xml' ? `${type}; charset=utf-8` : type
}
