/** The commands of the application menu that reach the pages. */
const MENU_ACTIONS = [
  'open-about',
  'open-settings',
  'check-for-updates',
  'open-release-notes',
  'open-help',
  'open-issues',
  'open-agent-island-settings',
  'toggle-agent-island-sound',
  'new-maker',
  'new-maker-shortcut',
  'toggle-sidebar',
] as const

export type MenuAction = (typeof MENU_ACTIONS)[number]

export function isMenuAction(value: unknown): value is MenuAction {
  return (MENU_ACTIONS as readonly unknown[]).includes(value)
}
