/*
 * Writes the source of a CommonJS module that runs inside pi and links it to the host. Its tool
 * sends each task to the host as JSON in an input dialog and waits for a JSON answer. Its command
 * goes the other way and puts the result of a background subagent into pi's conversation. The
 * names exported here are what both sides must agree on.
 */
import { PI_SUBAGENT_TOOL_NAME } from '@marnu/maker-shared/subagents'
import { BRIDGE_DIALOG_PREFIX } from '../bridge'
import type { SubagentDefinition } from './definitions'

// The extension by which pi starts subagents. The host runs them; pi gets what they say in the end.

export const SUBAGENT_EXTENSION_FILENAME = 'marnu-subagents.cjs'

/** Of the question to the host. */
export const SUBAGENT_DIALOG = 'subagent'
/** Gives pi the result of one that worked in the background. */
export const RESULT_COMMAND = 'marnu-subagent-ended'
/** The name of the message in pi's record that holds such a result. */
export const RESULT_MESSAGE = 'marnu-subagent-result'
/** pi has had it before. */
export const RESULT_KNOWN_STATUS = 'marnu:subagent-result-known'

/**
 * Limits only what the description lists, in the order given. The parameter has no enum, so a
 * later model can still be named; PiSubagents asks chooseModel about it.
 */
const MAX_NAMED_MODELS = 40

/**
 * The model acts on these words, so they have to stay true to the code: a background result does
 * come by itself, through RESULT_COMMAND.
 */
const DESCRIPTION = `Gives a task to a subagent, which works in the same folder and may do what you may do. Use it for work that can be told in a few sentences and would fill your own context: searching widely, or a part that can be done for itself. It knows nothing of this conversation, so the prompt has to say everything. You get its last message, which the user does not see. Several calls at once work side by side. In the background it works beside you, and its result comes to you by itself: neither wait for it nor ask for it.`

/**
 * Both lists are written into the source as it is built, so a later change shows only in a newly
 * built extension.
 */
interface Offer {
  readonly definitions: readonly SubagentDefinition[]
  readonly models: readonly string[]
}

export function subagentExtension({ definitions, models }: Offer): string {
  const text = (description: string) => ({ type: 'string', description })
  const kinds = definitions.map(({ name, description }) => `- ${name}: ${description}`).join('\n')
  // The keys are those that PiSubagents reads from the request, so a new name here needs the same
  // change there. Without definitions the agent property is left out, as an empty enum would
  // permit no value.
  const parameters = {
    type: 'object',
    required: ['description', 'prompt'],
    properties: {
      description: text('The task in three to six words, for the user.'),
      prompt: text('The whole task, and what it has to report.'),
      ...(definitions.length && {
        agent: { ...text(`Who does it, when one of these fits:\n${kinds}`), enum: definitions.map(({ name }) => name) },
      }),
      model: text(
        `Another model than yours, only when the user wants it: ${models.slice(0, MAX_NAMED_MODELS).join(', ')}`,
      ),
      background: { type: 'boolean', description: 'Go on at once.' },
      resume: text('The id of a subagent that has ended: it goes on with this prompt and knows what it did before.'),
    },
  }
  // JSON.stringify turns quotes and line breaks in descriptions into valid literals; the constants
  // stand bare between single quotes and must contain neither. A result is known by its runId: if
  // pi's entries hold it, only the status is set; if it is on its way and pi is busy, nothing
  // happens; otherwise it is sent, even a second time when pi is idle without having written it
  // down.
  return `
module.exports = function (pi) {
  pi.registerTool({
    name: '${PI_SUBAGENT_TOOL_NAME}',
    label: 'Subagent',
    description: ${JSON.stringify(DESCRIPTION)},
    parameters: ${JSON.stringify(parameters)},
    async execute(toolCallId, input, signal, onUpdate, ctx) {
      const request = JSON.stringify({ ...input, toolCallId })
      const answer = await ctx.ui.input('${BRIDGE_DIALOG_PREFIX}${SUBAGENT_DIALOG}', request, { signal })
      const { text, error } = answer === undefined ? { error: 'The subagent was stopped.' } : JSON.parse(answer)
      if (error) throw new Error(error)
      return { content: [{ type: 'text', text }], details: undefined }
    },
  })

  const onTheirWay = new Set()
  pi.registerCommand('${RESULT_COMMAND}', {
    description: 'The result of a subagent',
    handler: async (args, ctx) => {
      const { runId, text, mustAnswer } = JSON.parse(args)
      const isWritten = ({ type, details }) => type === 'custom_message' && details?.runId === runId
      if (ctx.sessionManager.getEntries().some(isWritten)) return ctx.ui.setStatus('${RESULT_KNOWN_STATUS}', runId)
      if (onTheirWay.has(runId) && !ctx.isIdle()) return
      onTheirWay.add(runId)
      const message = { customType: '${RESULT_MESSAGE}', content: text, display: false, details: { runId } }
      pi.sendMessage(message, { triggerTurn: mustAnswer, deliverAs: 'followUp' })
    },
  })
}
`
}
