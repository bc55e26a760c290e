import { Readable } from 'node:stream'

export interface VirtualInput {
  feed(chunk: string | Uint8Array): void
  end(): void
}

/**
 * Takes the place of the standard input. What it gets comes with the host's other messages, so that each line can be
 * heard apart. As long as somebody reads, the process stays.
 */
export function installVirtualInput(stay: (isNeeded: boolean) => void): VirtualInput {
  let isOver = false
  const input = new Readable({ read: () => stay(!isOver) })
  input.on('pause', () => stay(false)).on('resume', () => stay(!isOver))
  const known = Object.getOwnPropertyDescriptor(process, 'stdin')
  if (known && !known.configurable) throw new Error('process.stdin 不可重定义且流形状不符合预期,虚拟 stdin 装载失败')
  Object.defineProperty(process, 'stdin', { configurable: true, enumerable: true, value: input })
  return {
    feed: (chunk) => void (isOver || input.push(chunk)),
    end() {
      if (isOver) return
      isOver = true
      stay(false)
      input.push(null)
    },
  }
}
