const MAX_DEPTH = 12
const MAX_LENGTH = 2000

type Variables = ReadonlyMap<string, string>
type Mode = 'light' | 'dark' | 'base'

/** The variables that a style sheet sets for light and dark pages. One that tells no difference gives "base" alone. */
export function collectThemeVariables(css: string): ReadonlyMap<Mode, Variables> {
  const variables = {
    light: new Map<string, string>(),
    dark: new Map<string, string>(),
    base: new Map<string, string>(),
  }
  for (const { selector, body } of topLevelRules(removeComments(css))) {
    const mode = modeOf(selector)
    if (!mode) continue
    for (const [, name = '', value = ''] of body.matchAll(/(?:^|;)\s*(--[\w-]+)\s*:([^;]*)/g)) {
      if (value.length <= MAX_LENGTH) variables[mode].set(name, value.replace(/!important\s*$/i, '').trim())
    }
  }
  const modes = (['light', 'dark'] as const).filter((mode) => variables[mode].size)
  if (modes.length) return new Map(modes.map((mode) => [mode, new Map([...variables.base, ...variables[mode]])]))
  return variables.base.size ? new Map([['base', variables.base]]) : new Map()
}

/** The text with the values of the variables that it names, as far as they are known. */
export function resolveVariables(text: string, variables: Variables): string {
  let resolved = text
  for (let depth = 0; depth < MAX_DEPTH && resolved.length <= MAX_LENGTH; depth++) {
    const next = resolved.replace(
      /var\(\s*(--[\w-]+)\s*(?:,([^()]*(?:\([^()]*\)[^()]*)*))?\)/gi,
      (reference, name: string, fallback?: string) => variables.get(name) ?? fallback?.trim() ?? reference,
    )
    if (next === resolved) break
    resolved = next
  }
  return resolved
}

/** One that is never closed ends with its line. */
const STRING = /"(?:\\.|[^"\\\n])*"?|'(?:\\.|[^'\\\n])*'?/.source

function removeComments(css: string): string {
  return css.replace(new RegExp(`(${STRING})|/\\*[^]*?(?:\\*/|$)`, 'g'), (_, text: string | undefined) => text ?? '')
}

/** Rules with their own declarations, without what is nested in them. */
function topLevelRules(css: string): { readonly selector: string; readonly body: string }[] {
  const rules: { selector: string; body: string }[] = []
  let depth = 0
  let from = 0
  let rule = { selector: '', body: '' }
  for (const { 0: mark, index } of css.matchAll(new RegExp(`${STRING}|[{}]`, 'g'))) {
    if (mark !== '{' && mark !== '}') continue
    const text = css.slice(from, index)
    if (mark === '{') {
      // What stands before a brace since the last semicolon is a selector.
      const selectorAt = text.lastIndexOf(';') + 1
      if (depth === 0) rule = { selector: text.slice(selectorAt), body: '' }
      else if (depth === 1) rule.body += text.slice(0, selectorAt)
      depth++
    } else if (depth > 0) {
      depth--
      if (depth === 0) rules.push({ ...rule, body: rule.body + text })
    }
    from = index + 1
  }
  return rules
}

function modeOf(selectorList: string): Mode | undefined {
  const found = new Set<Mode>()
  for (const selector of selectorList.toLowerCase().split(',')) {
    const [, mode] = /^(?:body|html|:root|\*)?\s*\.theme-(dark|light)$/.exec(selector.trim()) ?? []
    if (mode) found.add(mode as Mode)
    else if (/^(?::root|html|body|\*)$/.test(selector.trim())) found.add('base')
  }
  return found.size > 1 ? 'base' : [...found][0]
}
