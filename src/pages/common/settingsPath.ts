/** The address of a tab of the settings. */
export function settingsPath(tab?: string): string {
  return tab ? `/settings?tab=${encodeURIComponent(tab)}` : '/settings'
}
