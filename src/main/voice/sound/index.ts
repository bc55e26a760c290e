import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import { askProgram } from '../../foundation/shortPrograms'
import type { Logger } from '../../foundation/types'
import type { RecordingSurroundings } from '../types'
import { type Command, createFindOutput, type Output, TIMEOUT_MS } from './outputs'

interface OtherSoundOptions {
  /** Holds a note for each output that is muted right now. */
  readonly notesDir: string
  readonly env: Readonly<Record<string, string | undefined>>
  readonly log: Pick<Logger, 'info' | 'warn'>
}

interface OtherSound extends RecordingSurroundings {
  /** Lets those outputs be heard again that an earlier run of the app has left muted. */
  restoreLeft(): Promise<void>
}

/** Waits for the end of its input, which comes with the end of the app at the latest. */
const KEEPER = 'cat >/dev/null; note=$1; shift; "$@" && rm -f -- "$note"'

/** Mutes what other programs play while somebody speaks. Where no program rules the sound, nothing happens. */
export function createOtherSound({ notesDir, env, log }: OtherSoundOptions): OtherSound {
  const findOutput = createFindOutput(process.platform, env)
  const inTurn = createWorkQueue()
  let speakers = 0
  let unmute: (() => Promise<void>) | undefined

  async function restoreLeft(): Promise<void> {
    const names = fs.existsSync(notesDir) ? fs.readdirSync(notesDir) : []
    for (const note of names.map((name) => path.join(notesDir, name))) {
      const { name } = parseJsonRecord(fs.readFileSync(note, 'utf8')) ?? {}
      const output = typeof name === 'string' ? await findOutput(name) : undefined
      // It may be a headset that is connected later.
      if (output) await keep(output.unmute, note).end()
    }
  }

  async function mute(): Promise<(() => Promise<void>) | undefined> {
    await restoreLeft()
    const output = await findOutput()
    // What the user has muted stays so.
    if (!output || output.isMuted) return undefined
    const note = path.join(notesDir, `${createHash('sha256').update(output.name).digest('hex').slice(0, 24)}.json`)
    fs.mkdirSync(notesDir, { recursive: true })
    await replaceFileDurably(note, JSON.stringify({ name: output.name } satisfies Pick<Output, 'name'>))
    const keeper = keep(output.unmute, note)
    const [file, ...args] = output.mute
    await askProgram.call({ file, args, env, timeoutMs: TIMEOUT_MS })
    return keeper.end
  }

  /** A process that outlives the app, however that ends, and lets the output be heard again. */
  function keep(command: Command, note: string) {
    const keeper = spawn('sh', ['-c', KEEPER, 'sh', note, ...command], {
      ...{ env, detached: true },
      stdio: ['pipe', 'ignore', 'ignore'],
    })
    keeper.stdin.on('error', () => {}) // its end is told below
    const ended = new Promise<void>((resolve) => {
      keeper.on('error', (error) => {
        log.warn('muted sound stays muted', { error: errorText(error) })
        resolve()
      })
      keeper.on('exit', (code) => {
        if (code !== 0) log.warn('muted sound stays muted', { code })
        resolve()
      })
    })
    return {
      end(): Promise<void> {
        keeper.stdin.end()
        return ended
      },
    }
  }

  return {
    restoreLeft: () => inTurn(() => (speakers ? undefined : restoreLeft())),
    async begin() {
      await inTurn(async () => {
        if (speakers++ > 0) return
        unmute = await mute().catch((error: unknown) => {
          log.warn('other sound is not muted', { error: errorText(error) })
          return undefined
        })
      })
      let isOver = false
      return () =>
        inTurn(async () => {
          if (isOver) return
          isOver = true
          if (--speakers === 0) await unmute?.()
        })
    },
  }
}
