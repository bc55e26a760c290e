import { BROWSER_KEYS } from '../../common/viewKeys'
import { hostBridge } from '../../host'

const isMac = hostBridge.platform === 'darwin'

export type PanelCommand = keyof typeof BROWSER_KEYS

const COMMANDS: Readonly<Record<string, PanelCommand>> = Object.fromEntries(
  Object.entries(BROWSER_KEYS).map(([command, { key }]) => [key, command as PanelCommand]),
)

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

/** The keys by which every browser is used. All others belong to the page. */
export function commandOf({ key, ctrlKey, metaKey, altKey, shiftKey }: Keys): PanelCommand | undefined {
  if (key === 'F6') return 'address'
  if (key === 'F5') return 'reload'
  const isCommand = (isMac ? metaKey : ctrlKey) && !altKey
  if (!isMac && altKey && !ctrlKey && !shiftKey) {
    return key === 'd' ? 'address' : COMMANDS[`Alt+${key}`]
  }
  if (!isCommand) return undefined
  if (key === '+' || key === '=') return 'larger'
  return shiftKey ? undefined : COMMANDS[`Mod+${key}`]
}

/** On a Mac the system, not the page's own engine, knows what these keys mean. */
export const editOf = ({ key, metaKey, shiftKey }: Keys) => {
  if (!isMac || !metaKey) return undefined
  if (key === 'z') return shiftKey ? 'redo' : 'undo'
  return ({ c: 'copy', x: 'cut', a: 'selectAll' } as const)[key]
}

export const isPaste = ({ key, ctrlKey, metaKey, altKey }: Keys): boolean =>
  key.toLowerCase() === 'v' && (isMac ? metaKey : ctrlKey) && !altKey

const MODIFIERS = { altKey: 1, ctrlKey: 2, metaKey: 4, shiftKey: 8 } as const

/** As the browser's own protocol counts them. */
export const modifiersOf = (event: MouseEvent | KeyboardEvent): number =>
  Object.entries(MODIFIERS).reduce((sum, [name, bit]) => sum + (event[name as keyof typeof MODIFIERS] ? bit : 0), 0)
