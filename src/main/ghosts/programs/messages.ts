import { isRecord } from '@marnu/maker-shared/records'

// Beside its standard streams, the process of a program talks with the host in these messages.

export type ToProgram =
  /** A line for its standard input. With an id it belongs to a request that can end before its answer. */
  | { readonly type: 'stdin'; readonly chunk: string; readonly rpcId?: string }
  | { readonly type: 'stdin-b64'; readonly chunk: string }
  | { readonly type: 'stdin-end' }
  /** Nobody waits for this request any more. */
  | { readonly type: 'request-settled'; readonly rpcId: string }
  | ({ readonly type: `${ProgramWish['type']}-result`; readonly reqId: string } & WishAnswer)
  /** The other program's input has room for more. */
  | { readonly type: 'child-stdin-taken'; readonly childId: string }
  | { readonly type: 'child-output'; readonly childId: string; readonly stream: ChildStream; readonly b64: string }
  | {
      readonly type: 'child-exit'
      readonly childId: string
      readonly code: number | null
      readonly signal: string | null
    }

export type FromProgram =
  /** Its standard input is there; its own code begins. */
  | { readonly type: 'ready' }
  | (ProgramWish & { readonly reqId: string; readonly rpcId?: string })
  | { readonly type: 'child-stdin'; readonly childId: string; readonly b64: string }
  | { readonly type: 'child-stdin-end'; readonly childId: string }
  | { readonly type: 'child-kill'; readonly childId: string }

/** What a program asks of the host. */
export type ProgramWish =
  | { readonly type: 'secret'; readonly key: string }
  | { readonly type: 'spawn-child'; readonly entry: string; readonly args?: readonly string[] }
  | { readonly type: 'device-authorize'; readonly url: string }

export type WishAnswer =
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly code: string; readonly message: string }

export type ChildStream = 'stdout' | 'stderr'

/** The stream beside the three standard ones by which they come and go, a line each. */
export const CHANNEL = 3
/** In its environment until its own code begins: "child" for one that another program of the plug-in has started. */
export const PROGRAM_ROLE = 'MARNU_PROGRAM'

const PARTS: Readonly<Record<FromProgram['type'], readonly string[]>> = {
  ...{ ready: [], secret: ['reqId', 'key'], 'spawn-child': ['reqId', 'entry'], 'device-authorize': ['reqId', 'url'] },
  ...{ 'child-stdin': ['childId', 'b64'], 'child-stdin-end': ['childId'], 'child-kill': ['childId'] },
}

/** The program can send anything this way. Its arguments for another one are looked at by who starts that. */
export function isFromProgram(message: unknown): message is FromProgram {
  if (!isRecord(message) || typeof message.type !== 'string' || !Object.hasOwn(PARTS, message.type)) return false
  return PARTS[message.type as FromProgram['type']].every((part) => typeof message[part] === 'string')
}
