import { isRecord, type JsonRecord, parseJson, recordOf, textOf } from '@marnu/maker-shared/records'
import { PageRefusal } from '../engine/refusal'
import { refuseWhileSecret } from '../engine/scripts'
import { CODE, isFilledByPeople, PASSWORD, SECRET, withoutSecrets } from '../engine/secrets'
import { FIELD_ROLES, HIDDEN, type SnapshotRefs } from '../engine/snapshotText'
import type { CallTool } from './chromeMcp'

const SCRIPT_MS = 20_000
const MAX_SCRIPT_MS = 40_000

/** What is remembered of a page between two calls. */
export interface PageMemory {
  /** What the last look called its things. */
  refs: SnapshotRefs
  /** What agents typed there they may read. */
  readonly ofAgents: Set<string>
  readonly secrets: Set<string>
  /** The document in which people were asked to type. */
  handedOver?: unknown
  /** The document that an agent's script has changed. */
  scripted?: unknown
  /** The origin to which a deed has led against the rules. */
  refused?: string
}

export const newMemory = (): PageMemory => ({ refs: new Map(), ofAgents: new Set(), secrets: new Set() })

/** A thing on a page, as the browser's server tells it. */
export interface TreeNode {
  readonly id: string
  readonly role: string
  readonly name: string
  readonly value?: string
  readonly children: readonly TreeNode[]
  readonly about: JsonRecord
}

/** What stands in a page's fields, and which of them are for people alone. */
export interface PageLook {
  readonly root: TreeNode
  readonly document: unknown
  /** It asks for one. */
  readonly password: boolean
  readonly code: boolean
  /** People have typed in secret there. */
  readonly isEntered: boolean
  /** The fields whose content no agent reads, by frame. */
  readonly secretFields: readonly (readonly string[])[]
}

interface Field {
  readonly value: string
  readonly given: string | null
  readonly isPassword: boolean
  readonly isCode: boolean
  readonly isSecret: boolean
}

/** Page code. The fields are those that can be seen; the page may have others. */
const READ_FIELDS = `(...shown) => {
  const read = (field) => {
    const is = (selector) => field.matches?.(selector) === true
    return {
      value: String(field.value ?? ''), given: field.getAttribute?.('value') ?? null,
      isPassword: is(${JSON.stringify(PASSWORD)}), isCode: is(${JSON.stringify(CODE)}), isSecret: is(${JSON.stringify(SECRET)}),
    }
  }
  return {
    document: performance.timeOrigin,
    shown: shown.map(read),
    others: [...document.querySelectorAll(${JSON.stringify(SECRET)})].filter((one) => !shown.includes(one)).map(read),
  }
}`

/** One page of the user's own browser. Passwords and codes that people have typed stay out of all that it tells. */
export class UserPage {
  constructor(
    readonly id: number,
    readonly call: CallTool,
    readonly memory: PageMemory,
  ) {}

  /** Asks for something on this page. */
  use = (tool: string, args: JsonRecord = {}, timeoutMs?: number) =>
    this.call(tool, { pageId: this.id, ...args }, timeoutMs === undefined ? {} : { timeoutMs })

  /** Runs a function on the page; `things` are its arguments, and name the frame. */
  async evaluate(fn: string, things: readonly string[] = [], timeoutMs: number = SCRIPT_MS): Promise<unknown> {
    // While a box is open, scripts never end. This says whether one is.
    await this.use('list_console_messages', { pageSize: 1, types: ['clear'] })
    return this.#run(fn, things, timeoutMs)
  }

  async #run(fn: string, things: readonly string[], timeoutMs: number): Promise<unknown> {
    const how = { function: fn, args: things, dialogAction: 'dismiss', waitForStableDom: false }
    const { structured } = await this.use('evaluate_script', how, Math.min(timeoutMs, MAX_SCRIPT_MS))
    const told = textOf(structured.message) ?? ''
    const begin = told.indexOf('```json\n')
    const json = begin < 0 ? '' : told.slice(begin + 8, told.lastIndexOf('\n```'))
    return json && json !== 'undefined' ? parseJson(json) : undefined
  }

  async look(): Promise<PageLook> {
    const { memory } = this
    // This says as well whether a box is open.
    const { structured } = await this.use('take_snapshot')
    const root = readTree(structured.snapshot)
    const look = { document: undefined as unknown, password: false, code: false, isEntered: false }
    const secretFields: string[][] = []
    for (const [at, things] of fieldsByFrame(root).entries()) {
      const read = recordOf(await this.#run(READ_FIELDS, things, SCRIPT_MS))
      const [shown, others] = [fieldsIn(read.shown), fieldsIn(read.others)]
      if (at === 0) {
        look.document = read.document
        look.isEntered = memory.handedOver !== undefined && memory.handedOver === read.document
      }
      const isAllSecret = look.isEntered
      const isKept = (field: Field | undefined) => field !== undefined && (isAllSecret || field.isSecret)
      for (const { value, given } of [...shown, ...others].filter(isKept)) {
        if (!value || memory.ofAgents.has(value)) continue
        memory.secrets.add(value)
        if (isFilledByPeople(value, given)) look.isEntered = true
      }
      look.password ||= shown.some(({ isPassword }) => isPassword)
      look.code ||= shown.some(({ isCode }) => isCode)
      secretFields.push(things.filter((_, index) => isKept(shown[index])))
    }
    return { ...look, root, secretFields }
  }

  /** Before a script of an agent runs: it could read what people have typed. */
  async allowScript(): Promise<void> {
    const { document, isEntered } = await this.look()
    await refuseWhileSecret({ secrets: { find: async () => (isEntered ? 'here' : undefined) } })
    this.memory.scripted = document
  }

  /** The answer without what people have typed in secret. */
  hide<T>(answer: T): T {
    return withoutSecrets(answer, this.memory.secrets)
  }
}

const fieldsIn = (list: unknown): readonly Field[] => (Array.isArray(list) ? list : []) as readonly Field[]

function readTree(node: unknown): TreeNode {
  if (!isRecord(node)) throw new PageRefusal('The browser does not tell what stands on the page.')
  const { id, role, name, value, children, ...about } = node
  return {
    ...{ id: String(id), role: String(role), name: textOf(name) ?? '', about },
    ...(value !== undefined && { value: String(value) }),
    children: Array.isArray(children) ? children.map(readTree) : [],
  }
}

/** The ids of fields, those of the page itself first: things of several frames can't be asked together. */
function fieldsByFrame(root: TreeNode): readonly (readonly string[])[] {
  const frames: string[][] = [[]]
  const walk = (node: TreeNode, frame: string[] | undefined) => {
    if (FIELD_ROLES.has(node.role.toLowerCase())) frame?.push(node.id)
    for (const child of node.children) {
      const isFrame = child.role === 'RootWebArea'
      const inner = isFrame ? [] : frame
      if (isFrame && inner) frames.push(inner)
      walk(child, inner)
    }
  }
  walk(root, frames[0])
  return frames.filter((things, at) => at === 0 || things.length > 0)
}

/** A line for each thing, as the other browsers tell it. */
export function treeText({ children }: TreeNode, isHidden: (id: string) => boolean): string {
  const lines: string[] = []
  const walk = (node: TreeNode, depth: number, above: string) => {
    const { id, role, name, value, about } = node
    if (role === 'StaticText') {
      // A link's text is its name.
      if (name.trim() && name !== above) lines.push(`${'  '.repeat(depth)}- text: ${JSON.stringify(name)}`)
      return
    }
    const states = STATES.flatMap((state) => {
      const is = about[state]
      return is === undefined || is === false ? [] : [is === true ? ` [${state}]` : ` [${state}=${is}]`]
    })
    const text = value === undefined || value === name ? '' : ` ${isHidden(id) ? HIDDEN : JSON.stringify(value)}`
    const end = text || node.children.length ? ':' : ''
    const said = `- ${role.toLowerCase()}${name && ` ${JSON.stringify(name)}`} [ref=${id}]${states.join('')}${end}${text}`
    lines.push('  '.repeat(depth) + said)
    if (textOf(about.url) && role === 'link') lines.push(`${'  '.repeat(depth + 1)}- /url: ${about.url}`)
    for (const child of node.children) walk(child, depth + 1, name)
  }
  for (const child of children) walk(child, 0, '')
  return lines.join('\n')
}

const STATES = ['checked', 'pressed', 'selected', 'expanded', 'disabled', 'focused', 'level'] as const
