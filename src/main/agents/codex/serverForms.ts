import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { type Choice, choicesOf } from '../shared/serverQuestions'
import { type CodexQuestion, withDistinctTexts } from './questions'

/** The user's answers by the ids of the questions; nothing when the user won't give any. */
export type AskForAnswers = (
  questions: readonly CodexQuestion[],
  round: number,
) => Promise<Readonly<Record<string, readonly string[]>> | undefined>

interface Field {
  readonly id: string
  readonly schema: JsonRecord
  readonly isRequired: boolean
  /** What was wrong with the last answer. */
  readonly problem?: string
}

/** So often the same values are asked for. */
export const MAX_ROUNDS = 3

/** The fields of a form that a server of tools has sent; nothing when it asks for no values. */
export function readForm(requestedSchema: unknown): readonly Field[] {
  const { properties, required } = isRecord(requestedSchema) ? requestedSchema : {}
  const needed = Array.isArray(required) ? required : []
  return Object.entries(isRecord(properties) ? properties : {}).map(([id, schema]) => ({
    id,
    schema: isRecord(schema) ? schema : {},
    isRequired: needed.includes(id),
  }))
}

/** The values as the server takes them. What can't be one is asked for again. */
export async function fillForm(
  fields: readonly Field[],
  about: string,
  ask: AskForAnswers,
): Promise<JsonRecord | undefined> {
  const values: Record<string, unknown> = {}
  let open = fields
  for (let round = 1; open.length; round++) {
    const answers = round > MAX_ROUNDS ? undefined : await ask(questionsFor(open, about), round)
    if (!answers) return undefined
    open = open.flatMap((field) => {
      const { id, schema, isRequired } = field
      const given = answers[id] ?? []
      const value = given.length ? readValue(schema, given) : schema.default
      const problem = value === undefined ? (given.length ? expected(schema) : isRequired && 'This is needed.') : false
      if (value !== undefined) values[id] = value
      return problem ? { ...field, problem } : []
    })
  }
  return values
}

const questionsFor = (fields: readonly Field[], about: string) =>
  withDistinctTexts(
    fields.map(({ id, schema, isRequired, problem }): CodexQuestion => {
      const title = textOf(schema.title) ?? id
      const description = textOf(schema.description)
      const asked = [title, isRequired && '(required)'].filter(Boolean).join(' ')
      const options = optionsFor(schema)
      return {
        id,
        header: title,
        question: [about, '', asked, description !== title && description, problem].filter(isText).join('\n'),
        ...(options.length && { options }),
        ...(schema.type === 'array' && { multiSelect: true }),
      }
    }),
  )

const isText = (part: unknown): part is string => typeof part === 'string'

/** What the server suggests can be chosen, also where anything may be typed. */
function optionsFor(schema: JsonRecord) {
  const choices = choicesOf(schema)
  const suggested = [schema.default].flat().filter((value) => value !== undefined && value !== null && value !== '')
  const shown = choices.length ? choices : suggested.map((value) => ({ value: String(value), label: String(value) }))
  return shown.map(({ value, label }) => ({
    label,
    ...(suggested.some((one) => String(one) === value) && { description: 'Suggested' }),
  }))
}

/** Nothing for an answer that the server would refuse. */
function readValue(schema: JsonRecord, given: readonly string[]): unknown {
  const { type } = schema
  const choices = choicesOf(schema)
  const choose = (answer: string) => choices.find(({ label, value }) => answer === label || answer === value)?.value
  if (type === 'array') {
    const chosen = given.flatMap((answer) => readChosen(answer, choices))
    return choices.length && chosen.some((one) => choose(one) === undefined) ? undefined : chosen
  }
  const [answer = ''] = given
  const value = choices.length ? choose(answer) : answer
  if (value === undefined) return undefined
  if (type === 'boolean') return value === 'true'
  if (type !== 'number' && type !== 'integer') return value
  const number = Number(value.trim() || Number.NaN)
  const isSound = type === 'integer' ? Number.isSafeInteger(number) : Number.isFinite(number)
  return isSound ? number : undefined
}

function expected(schema: JsonRecord): string {
  const choices = choicesOf(schema)
  if (choices.length) return `Only these can be chosen: ${choices.map(({ label }) => label).join(', ')}.`
  return schema.type === 'integer' ? 'This has to be a whole number.' : 'This has to be a number.'
}

/** Several labels come as one text, in the order of the question, and last what was typed. */
function readChosen(answer: string, choices: readonly Choice[]): readonly string[] {
  let rest = `${answer}, `
  const chosen = choices.flatMap(({ label, value }) => {
    if (!rest.startsWith(`${label}, `)) return []
    rest = rest.slice(label.length + 2)
    return value
  })
  return rest ? [...chosen, rest.slice(0, -2)] : chosen
}
