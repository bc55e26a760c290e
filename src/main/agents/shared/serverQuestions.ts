/*
 * Puts a server's request to the user and turns the reply into accept, decline or cancel. A url
 * leads to a permission request, a schema without properties to a yes or no, and any other schema
 * to a form with one question per property. The form runs in rounds: answers that fit are
 * collected, and only fields that were refused, or are required and still empty, are asked again.
 * The schema comes in as unknown data, so each part of it is checked for its shape before use.
 */
import type { InteractionRequest, UserQuestion } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import type { HostText } from '../../foundation/types'
import type { PendingInteractions } from './pendingInteractions'

// What a server of tools asks the user by way of an agent: for values, or to open a page.

const MAX_FIELDS = 50
/**
 * The cut applies to what is shown and to what is accepted alike, since both use the same list.
 */
const MAX_CHOICES = 200
/** A server that can't be satisfied gets no answer in the end. */
const MAX_ROUNDS = 5

export interface ServerQuestion {
  readonly requestId: string
  readonly serverName: string
  readonly message: string
  /** The JSON schema of an object with plain values. */
  readonly requestedSchema?: unknown
  /** A page to open, in place of values. */
  readonly url?: string | undefined
}

export interface ServerQuestionContext {
  readonly interactions: PendingInteractions
  readonly text: HostText
  /** Shows a page in the user's browser. False when it could not be opened. */
  readonly openAddress: (address: string) => Promise<boolean>
}

/**
 * Decline stands for a denied page, a consent that was not a yes, or a form dismissed in its first
 * round. Cancel stands for a dismissed consent, a form that is left later or still has open fields
 * after the last round, and a page that could not be opened.
 */
export type ServerAnswer =
  | { readonly action: 'accept'; readonly content?: Record<string, FieldValue> }
  | { readonly action: 'decline' | 'cancel' }

export type FieldValue = string | number | boolean | string[]

export async function askForServer(context: ServerQuestionContext, question: ServerQuestion): Promise<ServerAnswer> {
  // The url goes first: with one, the schema is not looked at.
  if (question.url) return askToOpen(context, question, question.url)
  const { requestedSchema: schema } = question
  // A schema of another shape counts as one without properties and ends in a plain yes or no.
  const properties = isRecord(schema) && isRecord(schema.properties) ? schema.properties : {}
  const required = isRecord(schema) && Array.isArray(schema.required) ? schema.required : []
  const fields = Object.entries(properties)
    .slice(0, MAX_FIELDS)
    .map(([id, value]) => readField(id, isRecord(value) ? value : {}, required.includes(id)))
  if (!fields.length) return askForConsent(context, question)
  return askForValues(context, question, fields)
}

/** No mode and no reviewer sends the user to a page that a server has chosen. */
async function askToOpen(
  { interactions, openAddress }: ServerQuestionContext,
  { requestId, serverName, message }: ServerQuestion,
  url: string,
): Promise<ServerAnswer> {
  const title = `${serverName}: ${message}`
  const request = { kind: 'permission', requestId, toolName: `mcp:${serverName}`, input: { url }, title } as const
  // With `mustAsk`, the request is denied rather than allowed when waiting requests are allowed
  // together.
  const decision = await interactions.ask(request, { mustAsk: true })
  if (decision.kind !== 'permission' || decision.behavior !== 'allow') return { action: 'decline' }
  // The page is opened only after the user has allowed it, and accept waits until it has been.
  return { action: (await openAddress(url)) ? 'accept' : 'cancel' }
}

async function askForConsent(
  { interactions, text }: ServerQuestionContext,
  { requestId, serverName, message }: ServerQuestion,
): Promise<ServerAnswer> {
  // The same string is shown and later used as the key of the answer, so both must stay identical.
  const question = `${serverName}: ${message}`
  const yes = text('chat.question.yes')
  const options = [yes, text('chat.question.no')].map((label) => ({ label }))
  const given = await interactions.ask({ kind: 'ask_user_question', requestId, questions: [{ question, options }] })
  if (given.kind !== 'ask_user_question' || given.dismissed) return { action: 'cancel' }
  // Anything but the label for yes declines, also when no option was picked.
  return given.answers[question] === yes ? { action: 'accept', content: {} } : { action: 'decline' }
}

/** Asks again for what the server could not take, until all fits or the user has had enough. */
async function askForValues(
  { interactions, text }: ServerQuestionContext,
  { requestId, serverName, message }: ServerQuestion,
  fields: readonly Field[],
): Promise<ServerAnswer> {
  // Lives through all rounds, so a value that fitted once is not asked for again.
  const content: Record<string, FieldValue> = {}
  let open: readonly { readonly field: Field; readonly refused?: string }[] = fields.map((field) => ({ field }))
  for (let round = 1; open.length && round <= MAX_ROUNDS; round++) {
    const asked = open.map(({ field, refused }, index) => {
      // Only the first question of a round carries the server's name and message. The reason for a
      // refusal stands on a line below the field, and parts that are missing drop out.
      const about = [index === 0 && `${serverName}: ${message}`, describe(text, field), refused]
      return { field, question: toQuestion(field, about.filter(Boolean).join('\n')) }
    })
    // Answers name their question by its text.
    const questions = asked.map(({ question }, index) => {
      // Two fields with the same title and description would share one answer. The first keeps its
      // text, a later one gets its id added, as in "Name (last)".
      const isTold = asked.slice(0, index).some((earlier) => earlier.question.question === question.question)
      return isTold ? { ...question, question: `${question.question} (${question.id})` } : question
    })
    const request: InteractionRequest = {
      kind: 'ask_user_question',
      requestId: round === 1 ? requestId : `${requestId}:${round}`,
      questions,
    }
    // Later rounds have ids of their own, such as "r:2" after "r".
    const decision = await interactions.ask(request)
    if (decision.kind !== 'ask_user_question' || decision.dismissed)
      return { action: round === 1 ? 'decline' : 'cancel' }
    // An empty list takes the field out of the next round; an object keeps it in. `asked` and
    // `questions` have the same order, so one index serves both.
    open = asked.flatMap(({ field }, index) => {
      const answer = decision.answers[questions[index]?.question ?? '']
      if (!answer) {
        // Without an answer the default is taken. Failing that, a required field is asked again
        // and an optional one is left out of the content.
        if (field.default !== undefined) content[field.id] = field.default
        return field.isRequired && field.default === undefined ? { field } : []
      }
      const value = readValue(field, answer)
      // Compared with undefined, because false and 0 are values that fit.
      if (value !== undefined) content[field.id] = value
      return value === undefined ? { field, refused: text('chat.question.unfit', { answer }) } : []
    })
  }
  return open.length ? { action: 'cancel' } : { action: 'accept', content }
}

/**
 * A property of the schema, read once and used in every round, both to word the question and to
 * check the answer.
 */
interface Field {
  readonly id: string
  readonly title: string
  readonly description: string | undefined
  readonly isRequired: boolean
  readonly type: unknown
  /**
   * Empty where the user writes freely.
   */
  readonly choices: readonly Choice[]
  readonly default: FieldValue | undefined
  /**
   * Kept for the limits and the format that `readValue` checks.
   */
  readonly schema: JsonRecord
}

export interface Choice {
  readonly value: string
  /** What the user sees of it. */
  readonly label: string
}

/**
 * Without a title the id is shown. A default that is no plain value, such as null or an object,
 * counts as none.
 */
function readField(id: string, schema: JsonRecord, isRequired: boolean): Field {
  const { title, description, type } = schema
  return {
    ...{ id, isRequired, type, schema, description: textOf(description) },
    title: textOf(title) ?? id,
    choices: choicesOf(schema).slice(0, MAX_CHOICES),
    default: isValue(schema.default) ? schema.default : undefined,
  }
}

const isValue = (value: unknown): value is FieldValue =>
  ['string', 'number', 'boolean'].includes(typeof value) ||
  (Array.isArray(value) && value.every((one) => typeof one === 'string'))

/** What an answer is chosen from; nothing where the user writes it. */
export function choicesOf(field: unknown): readonly Choice[] {
  if (!isRecord(field)) return []
  const { type, items, enum: values, enumNames, oneOf, anyOf } = field
  if (type === 'boolean') return ['true', 'false'].map((value) => ({ value, label: value }))
  // The choices of a list are those of its items.
  if (type === 'array') return choicesOf(items)
  // `oneOf` goes before `anyOf`, and both go before `enum`.
  const titled = oneOf ?? anyOf
  if (Array.isArray(titled)) {
    return titled
      .filter(isRecord)
      .map(({ const: value, title }) => ({ value: String(value), label: textOf(title) ?? String(value) }))
  }
  // Names belong to values by position: "r" and "g" with the names "red" and "green" are shown as
  // red and green. A value without a name shows itself.
  const names = Array.isArray(enumNames) ? enumNames : []
  return Array.isArray(values)
    ? values.map((value, index) => ({ value: String(value), label: textOf(names[index]) ?? String(value) }))
    : []
}

function describe(text: HostText, { title, description, isRequired, default: value }: Field): string {
  const name = description && description !== title ? `${title}: ${description}` : title
  // Checked against undefined, so that a default of false or 0 is shown too. A field with a
  // default is not marked as optional.
  if (value !== undefined) return text('chat.question.otherwise', { question: name, value: String(value) })
  return isRequired ? name : text('chat.question.optional', { question: name })
}

function toQuestion({ id, choices, type }: Field, question: string): UserQuestion {
  const options = choices.map(({ label }) => ({ label }))
  // Spreading 0 or false adds nothing, so `options` and `multiSelect` are absent rather than
  // empty.
  return { id, question, ...(options.length && { options }), ...(type === 'array' && { multiSelect: true }) }
}

/** Nothing for an answer that the server would refuse. */
function readValue({ type, choices, schema }: Field, answer: string): FieldValue | undefined {
  if (type === 'array') return readChosen(answer, choices)
  // The label and the value are both taken as an answer; the value goes to the server.
  const chosen = choices.find(({ label, value }) => label === answer || value === answer)?.value
  if (choices.length && chosen === undefined) return undefined
  // Only "true" and "false" get here, as anything else matched no choice.
  if (type === 'boolean') return chosen === 'true'
  if (type === 'number' || type === 'integer') {
    // A decimal comma is read as a point: "1,5" gives 1.5. Text such as "many" gives NaN, which
    // the check for a finite number refuses.
    const number = Number(chosen ?? answer.trim().replace(',', '.'))
    const isWhole = type === 'number' || Number.isInteger(number)
    return Number.isFinite(number) && isWhole && isWithin(number, schema.minimum, schema.maximum) ? number : undefined
  }
  const value = chosen ?? answer
  return isWithin(value.length, schema.minLength, schema.maxLength) && hasFormat(value, schema.format)
    ? value
    : undefined
}

/**
 * Both limits are inclusive, and one that is not a number is ignored.
 */
const isWithin = (size: number, least: unknown, most: unknown) =>
  (typeof least !== 'number' || size >= least) && (typeof most !== 'number' || size <= most)

function hasFormat(value: string, format: unknown): boolean {
  if (format === 'email') return /^[^\s@]+@[^\s@]+$/.test(value)
  if (format === 'uri') return URL.canParse(value)
  // The pattern comes first because `Date.parse` takes other notations too. It then refuses what
  // only looks like a date, such as "2027-13-01".
  if (format === 'date') return /^\d{4}-\d\d-\d\d$/.test(value) && !Number.isNaN(Date.parse(value))
  // A format not named here lets every text pass.
  return format !== 'date-time' || (/^\d{4}-\d\d-\d\dT/.test(value) && !Number.isNaN(Date.parse(value)))
}

/** Several labels come as one text, in the order of the question. */
function readChosen(answer: string, choices: readonly Choice[]): string[] | undefined {
  if (!choices.length) return answer.split(/,\s*/)
  // With the separator added, every label ends alike, the last one too. "red, green" becomes "red,
  // green, " and is used up label by label, giving "r" and "g". Matching whole labels also lets a
  // label contain a comma.
  let rest = `${answer}, `
  const chosen = choices.flatMap(({ label, value }) => {
    if (!rest.startsWith(`${label}, `)) return []
    rest = rest.slice(label.length + 2)
    return value
  })
  // What is left matched no choice or came out of order. "red, blue" leaves "blue, ", so the whole
  // answer is refused.
  return rest ? undefined : chosen
}
