import type { ManagedWindows } from './windows'

/** A page that hangs tells nothing. */
const LIMIT_MS = 300
const VARIABLES = [
  'surface-app',
  'surface-input',
  'surface-control-hover',
  'border-control',
  'text-primary',
  'text-secondary',
  'text-on-accent',
  'accent',
  'accent-hover',
  'focus-ring',
]

/** Reads how the app's pages look, so that what the shell draws by itself looks the same. The last answer is kept. */
export function createPageLook(windows: Pick<ManagedWindows, 'evaluate'>): () => Promise<string> {
  const expression = `(() => {
    const root = getComputedStyle(document.documentElement)
    const { fontFamily, fontSize } = getComputedStyle(document.body)
    const colors = ${JSON.stringify(VARIABLES)}.map((name) => ['--' + name, root.getPropertyValue('--' + name)])
    return [...colors, ['color-scheme', root.colorScheme], ['font-family', fontFamily], ['font-size', fontSize]]
      .filter(([, value]) => value).map((pair) => pair.join(': ')).join('; ')
  })()`
  let last = ''
  return async () => {
    let timer: NodeJS.Timeout | undefined
    const limit = new Promise<null>((resolve) => {
      timer = setTimeout(() => resolve(null), LIMIT_MS)
    })
    const read = windows.evaluate(expression).catch(() => null) // there is no window
    const look = await Promise.race([read, limit])
    clearTimeout(timer)
    if (typeof look === 'string' && look) last = look
    return last
  }
}
