import type { AddressInfo, Server } from 'node:net'

/** Binds a port that only this computer reaches: this one, or any that is free. Answers which it is. */
export function listenOnLoopback(server: Server, port = 0, host = '127.0.0.1'): Promise<number> {
  return new Promise((resolve, reject) => {
    const failed = (error: Error) => {
      server.off('listening', bound).off('error', failed)
      reject(error)
    }
    const bound = () => {
      // From now on it is a single connection that could not be taken, and no reason to end the app.
      server.off('error', failed).on('error', () => {})
      resolve((server.address() as AddressInfo).port)
    }
    server.once('error', failed).once('listening', bound).listen(port, host)
  })
}
