import { isRecord, type JsonRecord, parseJson, recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'
import type { Rectangle } from '../../../shell/types'
import type { GuidedPermission } from './panes'

// What the driver tells of the system's settings, in which the user allows what it may do.

const NAMES = ['system settings', '系统设置', 'システム設定', '시스템 설정', '/system settings.app/']
const MIN_WIDTH = 360
const MIN_HEIGHT = 280
/** Menus and the like lie on it. */
const POPUP_LAYER = 25

export function isSystemSettingsWindow({ app_name, title, process }: JsonRecord): boolean {
  const { name, command, executable } = recordOf(process)
  const text = [app_name, title, name, command, executable]
    .filter((part) => typeof part === 'string')
    .join('\n')
    .toLowerCase()
  return NAMES.some((known) => text.includes(known))
}

function boundsOf({ bounds }: JsonRecord): Rectangle | undefined {
  const { x, y, width, height } = recordOf(bounds)
  const isComplete = [x, y, width, height].every((one) => Number.isFinite(one))
  return isComplete ? ({ x, y, width, height } as Rectangle) : undefined
}

export function findSystemSettingsWindow(listing: JsonRecord) {
  const fitting = recordsIn(listing.windows).flatMap((window) => {
    const bounds = boundsOf(window)
    const isShown = window.is_on_screen !== false && window.layer !== POPUP_LAYER && isSystemSettingsWindow(window)
    if (!bounds || !isShown || bounds.width < MIN_WIDTH || bounds.height < MIN_HEIGHT) return []
    return [{ window, bounds, isNamed: textOf(window.title) !== undefined }]
  })
  const areaOf = ({ width, height }: Rectangle) => width * height
  const [first] = fitting.sort((a, b) => Number(b.isNamed) - Number(a.isNamed) || areaOf(b.bounds) - areaOf(a.bounds))
  return first
}

export const findSystemSettingsWindowBounds = (listing: JsonRecord): Rectangle | undefined =>
  findSystemSettingsWindow(listing)?.bounds

const ON = ['1', 'true', 'on', 'yes', 'checked']
const OFF = ['0', 'false', 'off', 'no', 'unchecked']

/** Null: the element doesn't tell. */
export function readCheckboxValue({ value, checked, is_checked, selected }: JsonRecord): boolean | null {
  for (const one of [value, checked, is_checked, selected]) {
    if (typeof one === 'boolean') return one
    if (typeof one === 'number' && Number.isFinite(one)) return one !== 0
    const text = typeof one === 'string' ? one.trim().toLowerCase() : ''
    if (ON.includes(text)) return true
    if (OFF.includes(text)) return false
  }
  return null
}

const PANE_WORDS: Readonly<Record<GuidedPermission, readonly string[]>> = {
  accessibility: ['accessibility', '辅助功能', '輔助使用', 'アクセシビリティ', '손쉬운 사용'],
  screenRecording: ['screen recording', 'screen & system audio recording', '录屏', '螢幕錄製', '画面収録', '화면 기록'],
}

/** Which list the settings show. */
export function detectPermissionPane(value: unknown): GuidedPermission | undefined {
  if (typeof value === 'string') {
    const text = value.trim().toLowerCase()
    if (PANE_WORDS.screenRecording.some((words) => text.startsWith(words))) return 'screenRecording'
    return PANE_WORDS.accessibility.includes(text) ? 'accessibility' : undefined
  }
  const { label, title, name, value: own, description } = recordOf(value)
  const parts = Array.isArray(value) ? value : [label, title, name, own, description, ...Object.values(recordOf(value))]
  for (const part of parts) {
    const found = part === undefined || part === null ? undefined : detectPermissionPane(part)
    if (found) return found
  }
  return undefined
}

export interface SwitchTarget {
  /** The middle of the switch, in the window. */
  readonly x: number
  readonly y: number
  readonly enabled: boolean | null
  readonly permission?: GuidedPermission
}

const isDriverSwitch = ({ label, role }: JsonRecord): boolean =>
  /^cua ?driver$/i.test((textOf(label) ?? '').trim()) && /check ?box|switch|toggle/i.test(textOf(role) ?? '')

/** Where the user switches the driver on. */
export function findComputerUseSwitchTarget(listing: JsonRecord, state: JsonRecord): SwitchTarget | undefined {
  const settings = findSystemSettingsWindow(listing)
  const row = recordsIn(state.elements).find(isDriverSwitch)
  if (!settings || !row) return undefined
  const { x: left, y: top, w, h } = recordOf(row.frame)
  const [width, height] = [Number(w), Number(h)]
  if (!(width > 0) || !(height > 1)) return undefined
  const { bounds } = settings
  const x = Number(left) + width / 2 - bounds.x
  const y = Number(top) + height / 2 - bounds.y
  if (!(x >= 0 && x <= bounds.width && y >= 0 && y <= bounds.height)) return undefined
  const permission = detectPermissionPane(state)
  return { x, y, enabled: readCheckboxValue(row), ...(permission && { permission }) }
}

/** A tool's answer as a record, whichever way it came. */
export function parseMcpResult(result: unknown): JsonRecord | null {
  const { structuredContent, content } = recordOf(result)
  if (isRecord(structuredContent) && Object.keys(structuredContent).length) return structuredContent
  for (const item of Array.isArray(content) ? content : []) {
    const { text } = recordOf(item)
    const parsed = typeof text === 'string' ? parseJson(text) : undefined
    if (isRecord(parsed)) return parsed
  }
  return null
}
