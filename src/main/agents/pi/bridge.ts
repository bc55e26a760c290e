// The extension that every pi process of ours loads. It asks the host before a tool runs, lets the model ask the user, and
// hands over plans. Everything is decided and remembered by the host. pi reads it from a file, so it stands here as a text.
// CommonJS it takes as it is. All else it would compile for each process, which takes most of a second, and keep for good.

export const MARNU_BRIDGE_EXTENSION_FILENAME = 'marnu-bridge.cjs'

/** The title of a dialog that is no dialog but a question of this extension to the host; the kind follows. */
export const BRIDGE_DIALOG_PREFIX = 'marnu:'
/** Reported once it guards the tools. */
export const BRIDGE_READY_STATUS = 'marnu:ready'

/** Before the names of skills, which the app names like any other command. */
export const SKILL_PREFIX = 'skill:'

export const ASK_TOOL = 'AskUserQuestion'
export const PLAN_TOOL = 'ExitPlanMode'

const text = (type = 'string', description?: string) => ({ type, ...(description && { description }) })

const ASK_PARAMETERS = {
  type: 'object',
  required: ['questions'],
  properties: {
    questions: {
      type: 'array',
      minItems: 1,
      maxItems: 4,
      items: {
        type: 'object',
        required: ['question', 'header', 'options'],
        properties: {
          question: text('string', 'The whole question.'),
          header: text('string', 'Its subject in one or two words.'),
          multiSelect: text('boolean', 'Several options can be chosen.'),
          options: {
            type: 'array',
            minItems: 2,
            maxItems: 4,
            description: 'The likely answers, the best one first. The user can always write another one.',
            items: {
              type: 'object',
              required: ['label'],
              properties: { label: text(), description: text('string', 'What choosing it means.') },
            },
          },
        },
      },
    },
  },
}

const PLAN_PARAMETERS = {
  type: 'object',
  required: ['plan'],
  properties: { plan: text('string', 'The plan in Markdown.') },
}

export const MARNU_BRIDGE_EXTENSION_SOURCE = `
module.exports = function (pi) {
  async function askHost(ctx, kind, request) {
    const answer = await ctx.ui.input('${BRIDGE_DIALOG_PREFIX}' + kind, JSON.stringify(request), { signal: ctx.signal })
    return answer === undefined ? {} : JSON.parse(answer)
  }

  function freeze(value) {
    if (typeof value !== 'object' || value === null) return
    Object.values(value).forEach(freeze)
    Object.freeze(value)
  }

  pi.on('session_start', (event, ctx) => ctx.ui.setStatus('${BRIDGE_READY_STATUS}', 'yes'))

  pi.on('input', ({ text }) => {
    const [, name] = /^\\/([^\\s/]+)(?!\\S)/.exec(text) ?? []
    const names = pi.getCommands().map((command) => command.name)
    if (!name || names.includes(name)) return undefined
    const [asked, inFull] = [name.toLowerCase(), '${SKILL_PREFIX}' + name.toLowerCase()]
    const command = names.find((one) => [asked, inFull].includes(one.toLowerCase()))
    return command && { action: 'transform', text: '/' + command + text.slice(name.length + 1) }
  })

  let isReview = false

  pi.on('before_agent_start', async ({ systemPromptOptions: options }, ctx) => {
    const { isPlanning, sections = {}, ...context } = await askHost(ctx, 'context', {})
    isReview = context.isReview === true
    const tools = pi.getActiveTools().filter((name) => name !== '${PLAN_TOOL}')
    pi.setActiveTools(isPlanning ? [...tools, '${PLAN_TOOL}'] : tools)
    options.sections = { ...options.sections, ...sections }
  })

  pi.on('tool_call', async ({ toolName, toolCallId, parentToolCallId, input }, ctx) => {
    const answer = await askHost(ctx, 'permission', { toolName, toolCallId, parentToolCallId, input })
    if (answer.behavior !== 'allow') return { block: true, reason: answer.reason || 'The user refused this.' }
    if (answer.input) {
      for (const name of Object.keys(input)) delete input[name]
      Object.assign(input, answer.input)
    }
    // Other extensions come after this one. What was allowed is what runs, or nothing does.
    if (['bash', 'powershell', 'write', 'edit'].includes(toolName)) freeze(input)
  })

  // A search looks into all files below its folder, of which a review may not read each.
  pi.on('tool_result', async ({ toolName, input, content }, ctx) => {
    if (!isReview || toolName !== 'grep') return undefined
    const found = content.flatMap((part) => (part.type === 'text' ? part.text : []))
    const { texts = [] } = await askHost(ctx, 'found', { path: input.path, found })
    return { content: texts.map((text) => ({ type: 'text', text })) }
  })

  pi.registerTool({
    name: '${ASK_TOOL}',
    label: 'Ask the user',
    description: 'Asks the user up to four questions that only the user can answer, and waits for the answers.',
    parameters: ${JSON.stringify(ASK_PARAMETERS)},
    async execute(toolCallId, { questions }, signal, onUpdate, ctx) {
      const { answers } = await askHost(ctx, 'questions', { toolCallId, questions })
      if (!answers) throw new Error('The user did not answer the questions.')
      const lines = Object.entries(answers).map(([question, answer]) => question + '\\n' + answer)
      return { content: [{ type: 'text', text: lines.join('\\n\\n') }], details: undefined }
    },
  })

  pi.registerTool({
    name: '${PLAN_TOOL}',
    label: 'Hand over the plan',
    description: 'Shows the user a complete plan and waits until it is approved.',
    parameters: ${JSON.stringify(PLAN_PARAMETERS)},
    defaultActive: false,
    async execute(toolCallId, { plan }, signal, onUpdate, ctx) {
      const { behavior, reason } = await askHost(ctx, 'plan', { toolCallId, plan })
      if (behavior !== 'allow') throw new Error(reason || 'The user did not approve the plan. Go on planning.')
      const approved = 'The user approved the plan. You plan no longer: carry it out now, with all tools.'
      return { content: [{ type: 'text', text: approved }], details: undefined }
    },
  })
}
`
