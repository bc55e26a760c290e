import { type ChildProcess, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { isReachable } from '@marnu/host-files/isReachable'
import type { DriverStatus } from '@marnu/maker-shared/channels'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { Rectangle } from '../../../shell/types'
import type { Logger } from '../../foundation/types'
import { failureText, type RunProcess } from '../driver/process'
import { ComputerDriverError } from '../types'
import type { DragState } from './dragState'
import { canRecord, type GuidedPermission } from './panes'
import type { SwitchTarget } from './systemSettings'

const NAME = 'tovra-macos-computer-permission-guide-helper'
const BUILD_TIMEOUT_MS = 120_000

interface HelperPlace {
  readonly packaged: boolean
  readonly resourcesDir: string
  readonly userDataDir: string
  readonly run: RunProcess
  readonly log: Pick<Logger, 'info'>
}

/** The program that stands beside the system's settings. Who works on the app builds it from its source. */
export async function buildMacComputerPermissionGuideHelperBinary(place: HelperPlace): Promise<string> {
  const { packaged, resourcesDir, userDataDir, run, log } = place
  const shipped = path.join(resourcesDir, 'computer', NAME)
  if (packaged) {
    await fs.access(shipped)
    return shipped
  }
  const source = `${shipped}.swift`
  const text = await fs.readFile(source).catch(() => {
    throw new ComputerDriverError(`Computer permission guide helper source missing at ${source}`)
  })
  const folder = path.join(userDataDir, 'computer-permission-guide')
  const target = path.join(folder, NAME)
  const stamp = `${target}.sha256`
  const digest = createHash('sha256').update(text).digest('hex')
  const known = await fs.readFile(stamp, 'utf8').catch(() => '')
  if (known.trim() === digest && (await isReachable(target))) return target
  await fs.mkdir(folder, { recursive: true })
  const result = await run('swiftc', [source, '-O', '-o', target], BUILD_TIMEOUT_MS)
  if (result.exitCode !== 0) throw new ComputerDriverError(failureText(result, `swiftc exited ${result.exitCode}`))
  await fs.chmod(target, 0o755)
  await fs.writeFile(stamp, `${digest}\n`)
  log.info('built dev macOS computer permission guide helper')
  return target
}

export interface SwitchLocation {
  readonly status: 'found' | 'missing'
  readonly target?: SwitchTarget
  readonly systemWindowBounds?: Rectangle
}

export function nativeStateFrom(status: DriverStatus, dragged: DragState, location: SwitchLocation | undefined) {
  const { target, systemWindowBounds: bounds } = location?.status === 'found' ? location : {}
  return {
    accessibilityGranted: status.permissionState?.accessibility === 'granted',
    screenRecordingGranted: canRecord(status),
    draggedAccessibility: dragged.accessibility,
    draggedScreenRecording: dragged.screenRecording,
    ...(target && { switchTargetX: target.x, switchTargetY: target.y }),
    ...(target && bounds && { switchWindowWidth: bounds.width, switchWindowHeight: bounds.height }),
  }
}

interface CoachEvents {
  readonly onAttached: () => void
  readonly onSheetDismissed: () => void
  /** Bit 1 of the operation: the driver's app was copied into the list. */
  readonly onDragEnded: (permission: GuidedPermission, operation: number) => void
  readonly onExit: () => void
}

export type NativeCoach = ReturnType<typeof startNativeCoach>

/** Talks with it in lines of JSON. */
export function startNativeCoach(program: string, events: CoachEvents) {
  const child: ChildProcess = spawn(program, [], { stdio: ['pipe', 'pipe', 'ignore'] })
  const send = (message: object) => {
    if (child.stdin?.writable) child.stdin.write(`${JSON.stringify(message)}\n`)
  }
  child.stdin?.on('error', () => undefined) // It has ended, and that is told apart.
  if (child.stdout) {
    createInterface({ input: child.stdout }).on('line', (line) => {
      const { type, permission, operation } = parseJsonRecord(line) ?? {}
      if (type === 'attached') events.onAttached()
      if (type === 'auth-sheet-dismissed') events.onSheetDismissed()
      if (type === 'drag-ended' && (permission === 'accessibility' || permission === 'screenRecording')) {
        events.onDragEnded(permission, Number(operation) || 0)
      }
    })
  }
  let hasEnded = false
  const end = () => {
    if (!hasEnded) events.onExit()
    hasEnded = true
  }
  child.once('error', end)
  child.once('exit', end)
  return {
    update: (state: object) => send({ type: 'state', ...state }),
    dismiss() {
      hasEnded = true
      send({ type: 'dismiss' })
      child.kill()
    },
  }
}
