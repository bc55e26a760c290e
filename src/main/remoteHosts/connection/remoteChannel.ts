/*
 * Wraps an ssh2 channel as a RemoteChannel, whose listeners can each be taken off again. The exit
 * code is kept from 'exit' until 'close' hands it out, and stays null if the command ended without
 * one.
 */
import type { ClientChannel } from 'ssh2'
import type { RemoteChannel } from '../types'

/** A command that runs on a host, with its streams. */
export function toRemoteChannel(channel: ClientChannel): RemoteChannel {
  const errors = new Set<(error: Error) => void>()
  let code: number | null = null
  channel.on('exit', (exitCode: number | null) => {
    code = exitCode
  })
  // This handler is there from the start, because Node throws an 'error' event that nobody listens
  // to. With no listener in the set the error is dropped.
  channel.on('error', (error: Error) => {
    for (const listener of errors) listener(error)
  })
  channel.stderr.setEncoding('utf8')
  const follow =
    <T>(
      stream: {
        on(event: string, listener: (value: T) => void): unknown
        off: (event: string, listener: (value: T) => void) => unknown
      },
      event: string,
    ) =>
    (listener: (value: T) => void) => {
      stream.on(event, listener)
      return () => void stream.off(event, listener)
    }
  return {
    write: (bytes) => void channel.write(bytes),
    end: () => void channel.end(),
    kill() {
      channel.signal('KILL')
      channel.close()
    },
    onStdoutBytes: follow<Buffer>(channel, 'data'),
    onStderr: follow<string>(channel.stderr, 'data'),
    onClose: (listener) => follow(channel, 'close')(() => listener({ code })),
    onError(listener) {
      errors.add(listener)
      return () => void errors.delete(listener)
    },
  }
}
