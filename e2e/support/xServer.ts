import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'

/** A display that nobody sees, for as long as its process runs. */
export async function startXServer(size = '1280x1024'): Promise<{ server: ChildProcess; display: string }> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await once(server.stdio[3] as NodeJS.ReadableStream, 'data')
  return { server, display: `:${String(number).trim()}` }
}
