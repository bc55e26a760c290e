import { Socket } from 'node:net'
import { endWithHost } from '../../../foundation/endWithHost'
import { createLineReader } from '../../../foundation/lineReader'
import { SPAWN_LIMIT_MS } from '../limits'
import { CHANNEL, type FromProgram, type ToProgram } from '../messages'
import { createChildEntries } from './childEntries'
import { createRequestScopes } from './requestScopes'
import { installVirtualInput } from './virtualInput'
import { createWishes } from './wishes'

/** Runs in the process of a plug-in's program, before the program's own code. */
export function prepareProgram(isChild: boolean): void {
  const channel = new Socket({ fd: CHANNEL, readable: true, writable: true })
  endWithHost((end) => channel.on('end', end).on('error', end))

  const tell = (message: FromProgram) => void channel.write(`${JSON.stringify(message)}\n`)
  const stayFor = createStay(channel)
  const scopes = createRequestScopes()
  const input = installVirtualInput(stayFor())
  const wishes = createWishes({ tell, currentRequest: scopes.current, stay: stayFor() })
  const children = createChildEntries(tell, stayFor())

  Object.defineProperty(globalThis, 'marnu', {
    value: {
      /** A key that the user has given for this program. Ask for it each time: it can change. */
      secret: (key: string) => wishes.ask({ type: 'secret', key }),
      ...(!isChild && {
        /** Starts another program of the package. */
        spawnEntry: (entry: string, args?: readonly string[]) =>
          wishes.ask(
            { type: 'spawn-child', entry, ...(args && { args }) },
            { limitMs: SPAWN_LIMIT_MS, lateText: 'spawnEntry 等待宿主答复超时' },
          ),
        /** Leads the user to a page on which he signs in, once he agrees. */
        authorizeDevice: (url: string) => wishes.ask({ type: 'device-authorize', url }),
      }),
    },
  })

  const receive = (message: ToProgram) => {
    switch (message.type) {
      case 'stdin':
        return scopes.run(message.rpcId, () => input.feed(message.chunk))
      case 'stdin-b64':
        return input.feed(Buffer.from(message.chunk, 'base64'))
      case 'stdin-end':
        return input.end()
      case 'request-settled':
        scopes.settle(message.rpcId)
        return wishes.forget(message.rpcId)
      case 'child-stdin-taken':
      case 'child-output':
      case 'child-exit':
        return children.receive(message)
      case 'spawn-child-result': {
        // Before anything of what it says can come.
        const answer = message.ok ? { ...message, value: children.open(String(message.value)) } : message
        return void wishes.answer(message.reqId, answer)
      }
      default:
        return void wishes.answer(message.reqId, message)
    }
  }
  channel.on('data', createLineReader({ onLine: (line) => receive(JSON.parse(line)), onOversized() {} }))
  // Listening alone keeps nobody here.
  channel.unref()
  tell({ type: 'ready' })
}

/** The process lasts as long as anything in it needs the host. */
function createStay(channel: Socket) {
  const needs = new Set<object>()
  return () => {
    const reason = {}
    return (isNeeded: boolean): void => {
      if (isNeeded) needs.add(reason)
      else needs.delete(reason)
      if (needs.size) channel.ref()
      else channel.unref()
    }
  }
}
