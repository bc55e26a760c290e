import type { Recipe } from './format'

export type Values = Readonly<Record<string, unknown>>

const VARIABLE = /\{\{([^{}|]{1,200})(?:\|([^{}|]{1,20}))?\}\}/g

/** Puts the values where the template names them: {{name}} as it is, {{name|url}} and {{name|js}} escaped for there. */
export function fillTemplate(template: string, values: Values): string {
  return template.replace(VARIABLE, (variable, name: string, modifier?: string) => {
    const value = textFor(namedValue(values, name.trim(), variable))
    const kind = modifier?.trim()
    if (kind === undefined) return value
    if (kind === 'url') return encodeURIComponent(value)
    if (kind === 'js') return escapeForScript(value)
    throw new Error(`${variable}: there is no modifier "${kind}"`)
  })
}

/** A template that is one variable alone gives its value as it is, and not as text. */
export function fillOutput(template: string, values: Values): unknown {
  const [, name] = /^\s*\{\{([^{}|]{1,200})\}\}\s*$/.exec(template) ?? []
  return name === undefined ? fillTemplate(template, values) : namedValue(values, name.trim(), template.trim())
}

function namedValue(values: Values, name: string, variable: string): unknown {
  if (!Object.hasOwn(values, name)) throw new Error(`nothing is called ${variable}`)
  return values[name]
}

const textFor = (value: unknown): string => (typeof value === 'string' ? value : (JSON.stringify(value) ?? ''))

/** Within a string literal of any kind, and within a script of a page. */
const escapeForScript = (value: string): string =>
  JSON.stringify(value)
    .slice(1, -1)
    .replace(/['`$]/g, '\\$&')
    .replace(/[<\u2028\u2029]/g, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`)

/** Where an input could become a part of a script. One text for each such step; none for a safe recipe. */
export function findUnsafeEvaluateInterpolations({ steps }: Pick<Recipe, 'steps'>): string[] {
  return steps.flatMap((step, index) => {
    if ((step.action !== 'evaluate' && step.action !== 'wait') || !step.fn) return []
    const found = [...step.fn.matchAll(VARIABLE)].filter(([, , modifier]) => modifier?.trim() !== 'js')
    const variables = [...new Set(found.map(([variable]) => variable))].join(', ')
    if (!variables) return []
    return [
      `step ${index} (${step.action}): ${variables} inside \`fn\` must use the |js modifier — only |js escapes for a JS string literal (|url leaves single quotes unescaped; bare leaves everything raw)`,
    ]
  })
}
