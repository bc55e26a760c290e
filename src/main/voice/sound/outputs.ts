import { askProgram } from '../../foundation/shortPrograms'

/** Where the computer's sound comes out. */
export interface Output {
  /** The same after a restart of the computer. */
  readonly name: string
  readonly isMuted: boolean
  /** Commands. */
  readonly mute: Command
  readonly unmute: Command
}

export type Command = readonly [program: string, ...args: string[]]

type Environment = Readonly<Record<string, string | undefined>>

export const TIMEOUT_MS = 2_000

/** Finds an output by its name, or the one that is in use. Undefined where no program rules the sound. */
export type FindOutput = (name?: string) => Promise<Output | undefined>

export function createFindOutput(platform: NodeJS.Platform, env: Environment): FindOutput {
  const ask = async ([file, ...args]: Command): Promise<string | undefined> => {
    // Their answers are in the user's language otherwise.
    const answer = await askProgram.call({ file, args, env: { ...env, LC_ALL: 'C' }, timeoutMs: TIMEOUT_MS })
    return answer.failure ? undefined : answer.stdout.slice(0, 10_000)
  }
  if (platform === 'darwin') return (name) => findOfMac(ask, name)
  if (platform !== 'linux') return async () => undefined
  return async (name) => (await findOfPulse(ask, name)) ?? findOfPipeWire(ask, name)
}

type Ask = (command: Command) => Promise<string | undefined>

async function findOfPulse(ask: Ask, wanted?: string): Promise<Output | undefined> {
  const name = wanted ?? (await ask(['pactl', 'get-default-sink']))?.trim()
  // A name that begins like an option would be read as one.
  if (!name || name.startsWith('-')) return undefined
  const state = await ask(['pactl', 'get-sink-mute', name])
  if (state === undefined) return undefined
  const set = (value: string): Command => ['pactl', 'set-sink-mute', name, value]
  return { name, isMuted: /\byes\b/.test(state), mute: set('1'), unmute: set('0') }
}

/** Its numbers change, so only the output in use can be found again. */
async function findOfPipeWire(ask: Ask, wanted?: string): Promise<Output | undefined> {
  const found = (await ask(['wpctl', 'inspect', '@DEFAULT_AUDIO_SINK@'])) ?? ''
  const id = /^id (\d+),/m.exec(found)?.[1]
  const name = /node\.name = "([^"\n]+)"/.exec(found)?.[1]
  const state = id && name && (!wanted || wanted === name) && (await ask(['wpctl', 'get-volume', id]))
  if (!state) return undefined
  const set = (value: string): Command => ['wpctl', 'set-mute', id, value]
  return { name, isMuted: state.includes('MUTED'), mute: set('1'), unmute: set('0') }
}

async function findOfMac(ask: Ask, name = 'system'): Promise<Output | undefined> {
  const state = await ask(['osascript', '-e', 'output muted of (get volume settings)'])
  if (name !== 'system' || !state) return undefined
  const set = (how: string): Command => ['osascript', '-e', `set volume ${how} output muted`]
  return { name, isMuted: state.trim() === 'true', mute: set('with'), unmute: set('without') }
}
