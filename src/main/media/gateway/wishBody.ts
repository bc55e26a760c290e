/*
 * Translates between the wish of an agent and the request body that a model's guide describes.
 * `bodyOfWish` starts from the fields given as `more`, fills in the named parts and the pictures
 * under the names the model's schema has, and fails if required fields are still lacking.
 * `describeOptions` goes the other way and tells the agent what the model takes, in the names of
 * the tools. Both rest on `NAMES` and `PICTURES`, so a field name added there changes orders and
 * descriptions alike.
 */
import { isRecord, type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import { MediaFailure } from '../generation'
import type { MediaWish } from '../types'
import type { GuideOperation } from './guides/types'

/** Under which names models take what agents wish, and how the agents' tools call it. */
const NAMES = [
  { wish: 'prompt', tool: 'prompt', names: ['prompt', 'text', 'input', 'description'] },
  { wish: 'size', tool: 'size', names: ['size'] },
  { wish: 'aspectRatio', tool: 'aspect_ratio', names: ['aspect_ratio', 'aspectRatio', 'ratio'] },
  { wish: 'resolution', tool: 'resolution', names: ['resolution'] },
  { wish: 'quality', tool: 'quality', names: ['quality'] },
  {
    wish: 'durationSeconds',
    tool: 'duration_seconds',
    names: ['duration', 'duration_seconds', 'durationSeconds', 'seconds'],
  },
] as const satisfies readonly {
  readonly wish: keyof MediaWish
  readonly tool: string
  readonly names: readonly string[]
}[]

const PICTURES = [
  ...['images', 'image', 'image_url', 'image_urls', 'input_image', 'input_images', 'img_url'],
  ...['reference_images', 'first_frame', 'first_frame_image'],
]

type Operation = Pick<GuideOperation, 'inputSchema' | 'request' | 'exampleBody' | 'instructions'>

const invalid = (message: string) => new MediaFailure(message, { code: 'INVALID_ARGS' })

/** The body of a request out of a wish. `pictures` are the addresses of those that come with it. */
export function bodyOfWish(operation: Operation, wish: MediaWish, pictures: readonly string[]): JsonRecord {
  const properties = propertiesOf(operation)
  const body: Record<string, unknown> = { ...wish.more }
  const set = (name: string | undefined, value: unknown) => {
    // What `more` already holds wins, null included; a part of the wish fills a gap and never
    // overwrites.
    if (name !== undefined && value !== undefined && body[name] === undefined) body[name] = value
  }
  for (const { wish: part, names } of NAMES) {
    const name = names.find((one) => Object.hasOwn(properties, one))
    // The value is checked before `set` looks at the body, so one outside the enum fails even when
    // `more` has the field already. A part for which the schema has no name is left out.
    if (name !== undefined) set(name, fitValue(name, wish[part], recordOf(properties[name])))
  }
  if (pictures.length) {
    const name = pictureFieldOf(operation)
    if (name === undefined && !wish.more) throw missing(operation, ['the pictures'])
    if (name !== undefined) set(name, fitPictures(pictures, recordOf(properties[name])))
  }
  const [modelField] = operation.request.bodyModelPath
  // The model's own field isn't filled in here, so it mustn't count as lacking.
  const lacking = requiredOf(operation).filter((name) => name !== modelField && body[name] === undefined)
  if (lacking.length) throw missing(operation, lacking)
  return body
}

function missing(operation: Operation, names: readonly string[]): MediaFailure {
  return invalid(`This model also needs ${names.join(', ')}, given as "more". ${exampleOf(operation)}`)
}

const propertiesOf = ({ inputSchema }: Operation): JsonRecord => recordOf(inputSchema.properties)

const requiredOf = ({ inputSchema: { required } }: Operation): readonly string[] =>
  Array.isArray(required) ? required.filter((name) => typeof name === 'string') : []

function pictureFieldOf(operation: Operation): string | undefined {
  // A multipart field of kind image comes first; without one, the first name in `PICTURES` that
  // the schema has.
  const file = operation.request.multipart?.find(({ kind }) => kind === 'image')
  return file?.bodyField ?? PICTURES.find((name) => Object.hasOwn(propertiesOf(operation), name))
}

function fitValue(name: string, value: unknown, { type, enum: allowed }: JsonRecord): unknown {
  if (value === undefined) return undefined
  const typed = type === 'string' ? String(value) : value
  if (!Array.isArray(allowed)) return typed
  // Compared as text without regard to case, but returned as the schema has it: "1k" finds "1K",
  // and "5" finds the number 5.
  const found = allowed.find((one) => String(one).toLowerCase() === String(value).toLowerCase())
  if (found !== undefined) return found
  throw invalid(`${name} must be one of ${allowed.map(String).join(', ')}`)
}

function fitPictures(addresses: readonly string[], { type, items, properties }: JsonRecord): unknown {
  const fitOne = (address: string, shape: JsonRecord) =>
    isRecord(shape.properties) && Object.hasOwn(shape.properties, 'url') ? { url: address } : address
  if (type === 'array') return addresses.map((address) => fitOne(address, recordOf(items)))
  // Several addresses go out as a plain list where the schema names no type; with a type other
  // than array they are refused. A single one becomes a string, or an object with `url` if the
  // schema has that property.
  if (addresses.length > 1 && type !== undefined) throw invalid('This model takes one picture.')
  const [first = ''] = addresses
  return addresses.length > 1 ? addresses : fitOne(first, { properties })
}

const MAX_OPTIONS_CHARS = 1500

/** What an agent can say beside the prompt, in the names of its tools. */
export function describeOptions(operation: Operation): string {
  const known = new Map(NAMES.flatMap(({ tool, names }) => names.map((name) => [name as string, tool as string])))
  const [modelField] = operation.request.bodyModelPath
  const pictures = pictureFieldOf(operation)
  const options = Object.entries(propertiesOf(operation)).flatMap(([name, schema]) => {
    if (name === modelField || name === pictures || known.get(name) === 'prompt') return []
    const { enum: allowed, type, description } = recordOf(schema)
    const values = Array.isArray(allowed) ? allowed.map(String).join(', ') : (description ?? type)
    // A field that a tool parameter covers appears under the parameter's name, so ratio becomes
    // aspect_ratio; an integer field seed without enum or description becomes "more.seed
    // (integer)".
    return `${known.get(name) ?? `more.${name}`}${values ? ` (${String(values).slice(0, 200)})` : ''}`
  })
  // Plain means that the tools' own parameters cover all required fields. Otherwise the agent has
  // to fill in `more`, and gets the example body to go by.
  const isPlain = requiredOf(operation).every((name) => known.has(name) || name === modelField || name === pictures)
  const advice = isPlain ? operation.instructions.slice(0, 300) : exampleOf(operation)
  const text = [options.join(', '), advice].filter(Boolean).join('. ')
  return text.slice(0, MAX_OPTIONS_CHARS)
}

const exampleOf = ({ exampleBody, instructions }: Operation): string =>
  `An example: ${JSON.stringify(exampleBody).slice(0, 600)} ${instructions.slice(0, 600)}`.trim()
