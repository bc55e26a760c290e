/*
 * Asks the driver which permissions it has and turns the answer into one state for every system.
 * `read` uses the last answer while it is fresh and otherwise goes through `probeOnce`, which lets
 * callers share a question that is still open. A failed question becomes an answer with `ok:
 * false`, so it is remembered like any other and read as unknown. `readPermissionState` keeps no
 * state and can be used on its own.
 */
import type { DriverPermissionState } from '@marnu/maker-shared/channels'
import { type JsonRecord, parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import { DOCTOR_TIMEOUT_MS, PROBE_CACHE_MS } from '../limits'
import { ComputerDriverError } from '../types'
import { failureText, type RunProcess } from './process'

interface PermissionProbeOptions {
  readonly run: RunProcess
  readonly findCommand: () => Promise<string>
  readonly platform: NodeJS.Platform
  readonly now?: () => number
}

export interface ProbeOptions {
  readonly forceNew?: boolean
  readonly bypassCache?: boolean
}

export type PermissionProbe = ReturnType<typeof createPermissionProbe>

/** Asks the driver what the system lets it do. */
export function createPermissionProbe({ run, findCommand, platform, now = Date.now }: PermissionProbeOptions) {
  let asking: Promise<JsonRecord> | undefined
  let last: { readonly answer: JsonRecord; readonly at: number } | undefined

  async function ask(): Promise<JsonRecord> {
    const command = await findCommand()
    const isMac = platform === 'darwin'
    const args = isMac ? ['permissions', 'status', '--json'] : ['call', 'check_permissions']
    // On macOS the question is a command of its own. Elsewhere it is a tool call, which gets an
    // empty JSON object on its standard input.
    const result = await run(command, args, DOCTOR_TIMEOUT_MS, isMac ? {} : { input: '{}\n' })
    const answer = parseJsonRecord(result.stdout)
    if (answer) return answer
    throw new ComputerDriverError(failureText(result, 'the driver tells nothing of its permissions'))
  }

  /** The driver's own words, or why there are none. */
  function probeOnce({ forceNew = false }: ProbeOptions = {}): Promise<JsonRecord> {
    // A forced question does not join the open one, which may have been asked before something
    // changed.
    if (asking && !forceNew) return asking
    const question = ask()
      .catch((error): JsonRecord => ({ ok: false, error: errorText(error) }))
      .then((answer) => {
        // A forced question may have taken this one's place, and then it must stay the one that
        // others join.
        if (asking === question) asking = undefined
        last = { answer, at: now() }
        return answer
      })
    asking = question
    return question
  }

  return {
    probeOnce,
    // True after a failed question as well, since that is remembered too.
    hasAsked: () => last !== undefined,
    async read({ forceNew = false, bypassCache = false }: ProbeOptions = {}): Promise<DriverPermissionState> {
      const isFresh = last && now() - last.at < PROBE_CACHE_MS
      // `bypassCache` passes over the remembered answer but still joins an open question.
      // `forceNew` does neither.
      const answer = last && isFresh && !forceNew && !bypassCache ? last.answer : await probeOnce({ forceNew })
      return readPermissionState(answer, platform)
    },
  }
}

/** What the driver tells differs by system: on macOS the user grants, on Linux the desktop has something or not. */
export function readPermissionState(answer: JsonRecord, platform: NodeJS.Platform): DriverPermissionState {
  // The answer is not looked at here, so even a failed question reads as granted on Windows.
  if (platform === 'win32') return { status: 'granted' }
  if (answer.ok === false) return { status: 'unknown', reason: String(answer.error ?? '') }
  if (platform !== 'darwin') {
    const accessibility = answer.atspi === true ? 'granted' : 'missing'
    // Either display system will do: `atspi` with `wayland` is granted without `x11`. Only a real
    // `true` counts.
    const screenRecording = answer.x11 === true || answer.wayland === true ? 'granted' : 'missing'
    const isGranted = accessibility === 'granted' && screenRecording === 'granted'
    return { status: isGranted ? 'granted' : 'missing', accessibility, screenRecording }
  }
  // The fields may lie at the top or under `permissions`, and the nested ones win: `accessibility:
  // false` beside `permissions: { accessibility: true }` reads as granted.
  const told = { ...answer, ...recordOf(answer.permissions) }
  const accessibility = grantOf(told.accessibility)
  const screenRecording = grantOf(told.screen_recording ?? told.screenRecording)
  const capturable = told.screen_recording_capturable ?? told.screenRecordingCapturable
  const source = textOf(told.source)
  const reason = textOf(told.reason)
  // A driver that says nothing about capturing is not held back by it. One that says `false` makes
  // the whole state missing, though `screenRecording` itself still reads "granted".
  const canCapture = capturable === undefined || grantOf(capturable) === 'granted'
  return {
    status: accessibility === 'granted' && screenRecording === 'granted' && canCapture ? 'granted' : 'missing',
    accessibility,
    screenRecording,
    ...(capturable !== undefined && { screenRecordingCapturable: grantOf(capturable) }),
    ...(source && { source }),
    ...(reason && { reason }),
  }
}

/**
 * Text from the driver is kept as the state, so the word "granted" counts as much as `true`. What
 * is neither `true` nor text is missing.
 */
const grantOf = (value: unknown): string => (value === true ? 'granted' : (textOf(value) ?? 'missing'))
