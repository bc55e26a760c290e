import type { Duplex } from 'node:stream'

const MAX_BYTES = 4096

/** Reads the line with which the other side begins, and stops the stream behind it. One that is too long comes empty. */
export function readFirstLine(socket: Duplex, onLine: (line: string) => void): void {
  let given = Buffer.alloc(0)
  const read = (bytes: Buffer) => {
    given = Buffer.concat([given, bytes])
    const end = given.indexOf(10)
    if (end < 0 && given.length <= MAX_BYTES) return
    socket.off('data', read).pause()
    const rest = given.subarray(end + 1)
    if (end >= 0 && rest.length) socket.unshift(rest)
    onLine(given.subarray(0, Math.max(end, 0)).toString('utf8'))
  }
  socket.on('data', read)
}
