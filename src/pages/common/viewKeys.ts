import type { TextKey } from '@marnu/maker-shared/texts'
import { hostBridge } from '../host'

// The keys that act in one part of the window only. Views act by them, menus name them, and the settings list them all.

export interface ViewKey {
  /** As a key event names it, after what is held. "Mod" is Command on a Mac, else Control. */
  readonly key: string
  readonly title: TextKey
}

const isMac = hostBridge.platform === 'darwin'
/** Small keyboards of Macs have no other key to delete with. */
const DELETE = isMac ? 'Backspace' : 'Delete'

export const MESSAGE_KEYS = {
  send: { key: 'Enter', title: 'composer.send' },
  sendNow: { key: 'Mod+Enter', title: 'settings.shortcuts.names.sendNow' },
  newLine: { key: 'Shift+Enter', title: 'settings.shortcuts.names.newLine' },
  earlier: { key: 'ArrowUp', title: 'settings.shortcuts.names.earlierMessage' },
  stop: { key: 'Escape', title: 'settings.shortcuts.names.stopAgent' },
  quote: { key: '>', title: 'settings.shortcuts.names.quote' },
  moveUp: { key: 'Alt+ArrowUp', title: 'settings.shortcuts.names.waitingUp' },
  moveDown: { key: 'Alt+ArrowDown', title: 'settings.shortcuts.names.waitingDown' },
  star: { key: 'Mod+d', title: 'settings.shortcuts.names.starModel' },
} as const satisfies Readonly<Record<string, ViewKey>>

/** Each answer has one digit on all cards, so that no habit allows what it means to deny. */
export const ANSWER_KEYS = {
  allow: { key: '1', title: 'chat.permission.allow' },
  always: { key: '2', title: 'chat.permission.allowAlways' },
  deny: { key: '3', title: 'chat.permission.deny' },
} as const satisfies Readonly<Record<string, ViewKey>>

export const SESSION_KEYS = {
  rename: { key: 'F2', title: 'sessionList.rename' },
  pin: { key: 'p', title: 'sessionList.pin' },
  openBeside: { key: 'b', title: 'sessionList.openBeside' },
  moveUp: { key: 'Alt+ArrowUp', title: 'arrangement.moveUp' },
  moveDown: { key: 'Alt+ArrowDown', title: 'arrangement.moveDown' },
  remove: { key: DELETE, title: 'sessionList.archive' },
  restore: { key: 'r', title: 'settings.shortcuts.names.restore' },
  nextPane: { key: 'F6', title: 'settings.shortcuts.names.nextPane' },
} as const satisfies Readonly<Record<string, ViewKey>>

export const REVIEW_KEYS = {
  stage: { key: 's', title: 'settings.shortcuts.names.stage' },
  discard: { key: DELETE, title: 'rightSidebar.review.verbs.discard' },
  commit: { key: 'Mod+Enter', title: 'rightSidebar.review.commitLabel' },
} as const satisfies Readonly<Record<string, ViewKey>>

export const FILE_KEYS = {
  save: { key: 'Mod+s', title: 'ccAgent.workdirBrowse.fileBody.save' },
  rename: { key: 'F2', title: 'ccAgent.workdirBrowse.treeAction.rename' },
  remove: { key: DELETE, title: 'ccAgent.workdirBrowse.treeAction.remove' },
} as const satisfies Readonly<Record<string, ViewKey>>

export const TAB_KEYS = {
  moveLeft: { key: 'Mod+Shift+PageUp', title: 'rightSidebar.tabs.moveLeft' },
  moveRight: { key: 'Mod+Shift+PageDown', title: 'rightSidebar.tabs.moveRight' },
  close: { key: 'Delete', title: 'rightSidebar.tabs.close' },
} as const satisfies Readonly<Record<string, ViewKey>>

export const BROWSER_KEYS = {
  address: { key: 'Mod+l', title: 'rightSidebar.browser.address' },
  find: { key: 'Mod+f', title: 'rightSidebar.browser.find' },
  reload: { key: 'Mod+r', title: 'rightSidebar.browser.reload' },
  back: { key: isMac ? 'Mod+[' : 'Alt+ArrowLeft', title: 'rightSidebar.browser.back' },
  forward: { key: isMac ? 'Mod+]' : 'Alt+ArrowRight', title: 'rightSidebar.browser.forward' },
  'new-tab': { key: 'Mod+t', title: 'rightSidebar.tabs.new' },
  larger: { key: 'Mod++', title: 'rightSidebar.browser.larger' },
  smaller: { key: 'Mod+-', title: 'rightSidebar.browser.smaller' },
  normal: { key: 'Mod+0', title: 'settings.shortcuts.names.ownSize' },
} as const satisfies Readonly<Record<string, ViewKey>>

/** All of them, by where they act. */
export const KEY_PLACES: readonly { readonly title: TextKey; readonly keys: Readonly<Record<string, ViewKey>> }[] = [
  { title: 'settings.shortcuts.places.message', keys: MESSAGE_KEYS },
  { title: 'settings.shortcuts.places.answer', keys: ANSWER_KEYS },
  { title: 'settings.shortcuts.places.sessions', keys: SESSION_KEYS },
  { title: 'rightSidebar.review.title', keys: REVIEW_KEYS },
  { title: 'settings.shortcuts.places.files', keys: FILE_KEYS },
  { title: 'settings.shortcuts.places.tabs', keys: TAB_KEYS },
  { title: 'rightSidebar.browser.title', keys: BROWSER_KEYS },
]

type KeyEvent = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

export function isPressed(
  { key: wanted }: Pick<ViewKey, 'key'>,
  { key, ctrlKey, metaKey, altKey, shiftKey }: KeyEvent,
) {
  const parts = partsOf(wanted)
  // With the Enter key, Control has no other use on a Mac, nor has the Windows key elsewhere.
  const isCommand = key === 'Enter' ? ctrlKey || metaKey : isMac ? metaKey : ctrlKey
  return (
    key.toLowerCase() === parts.at(-1)?.toLowerCase() &&
    isCommand === parts.includes('Mod') &&
    altKey === parts.includes('Alt') &&
    shiftKey === parts.includes('Shift')
  )
}

/** The keys as the keyboards of the platform name them. */
export const capsOf = ({ key }: Pick<ViewKey, 'key'>): string[] =>
  partsOf(key).map(
    (part) => (isMac && MAC_NAMES[part]) || NAMES[part] || (part.length === 1 ? part.toUpperCase() : part),
  )

/** As text, such as "Ctrl+S". */
export const keyLabel = (key: Pick<ViewKey, 'key'>): string => capsOf(key).join(isMac ? '' : '+')

const partsOf = (key: string) => key.split(/\+(?!$)/)

const MAC_NAMES: Readonly<Record<string, string>> = { Mod: '⌘', Alt: '⌥', Shift: '⇧' }
const NAMES: Readonly<Record<string, string>> = {
  Mod: 'Ctrl',
  Escape: 'Esc',
  Delete: 'Del',
  Backspace: '⌫',
  PageUp: 'PgUp',
  PageDown: 'PgDn',
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
}
