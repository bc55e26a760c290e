import { isRecord } from '@marnu/maker-shared/records'
import { displayUrl } from './consoleLog'
import type { PageFields } from './protocol'
import type { KnownRefs, Tab } from './tab'

const NAMING = new Set(['ref', 'startRef', 'endRef'])

/** A request for people: on which page, and with what the things there are called in place of their refs. */
export function describeRequest(
  { page, known }: { readonly page: Pick<Tab['page'], 'url'>; readonly known: Pick<KnownRefs, 'refs'> | undefined },
  request: PageFields,
): PageFields {
  const tell = ([key, value]: readonly [string, unknown]): unknown => {
    const thing = NAMING.has(key) && typeof value === 'string' ? known?.refs.get(value) : undefined
    return thing ? [thing.role, thing.name].filter(Boolean).join(' ') : value
  }
  /** Of several, each has one line: who allows them reads all. */
  const line = ({ kind, actions, ...fields }: PageFields): readonly string[] => {
    if (Array.isArray(actions)) return actions.filter(isRecord).flatMap(line)
    const said = Object.entries(fields).map((field) => {
      const value = tell(field)
      const isList = Array.isArray(value) && value.every((one) => typeof one === 'string')
      const text = typeof value === 'string' ? value : isList ? value.join(', ') : JSON.stringify(value)
      return NAMING.has(field[0]) ? text : `${field[0]}: ${text}`
    })
    return [`${kind} ${said.join(', ')}`]
  }
  const told = Array.isArray(request.actions)
    ? { steps: line(request) }
    : Object.fromEntries(Object.entries(request).map((field) => [field[0], tell(field)]))
  return { url: displayUrl(page.url()), request: told }
}
