/** By these names cards and pages of plug-ins can use the colours of the window. */
const COLORS = {
  '--marnu-text': '--text-primary',
  '--marnu-text-secondary': '--text-secondary',
  '--marnu-background': '--surface-app',
  '--marnu-surface': '--surface-sunken',
  '--marnu-border': '--border-default',
  '--marnu-accent': '--text-accent',
} as const

export function guestColors(): Readonly<Record<string, string>> {
  const style = getComputedStyle(document.documentElement)
  const colors = Object.entries(COLORS).map(([name, own]) => [name, style.getPropertyValue(own).trim()])
  return { ...Object.fromEntries(colors), '--marnu-font': getComputedStyle(document.body).fontFamily }
}
