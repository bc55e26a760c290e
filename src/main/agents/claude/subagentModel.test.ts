/*
 * Checks which model a subagent defined in the working folder is run with. Each case writes two
 * agent definitions, lets the scripted model call one of them, and reads the model from the
 * request that the subagent sends. It also checks that the use of this model is reported before
 * the subagent is finished.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { StatusWithUse } from '@marnu/maker-shared/modelUse'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { closeAfterTest, dataOf, ReadConversation } from '../testing/conversation'
import { claudeTestStart, startTestClaude } from './testing'

// Each row holds the end of the title, the model line of the critic, that of the other agent, and
// the expected model. A line brings its own line break, so an empty one leaves the front matter
// intact.
it.each([
  ['the model that it asks for', 'model: asked-for\n', '', 'asked-for'],
  ["the user's choice", '', '', 'chosen-for-all'],
  ["the user's choice, also when another one asks for its own", '', 'model: asked-for\n', 'chosen-for-all'],
])(
  'gives a subagent of the folder %s',
  async (_what, ownModel, otherModel, expected) => {
    const home = freshHome()
    const workingDir = path.join(home, 'work')
    fs.mkdirSync(path.join(workingDir, '.claude/agents'), { recursive: true })
    const define = (name: string, model: string, text: string) =>
      fs.writeFileSync(
        path.join(workingDir, '.claude/agents', `${name}.md`),
        `---\nname: ${name}\ndescription: Finds faults\n${model}---\n${text}`,
      )
    define('critic', ownModel, 'You find faults.')
    define('other', otherModel, 'You do nothing.')
    // In the foreground the subagent ends with a tool result in this turn, which is where the
    // events are cut below.
    const input = { description: 'Look', prompt: 'look at it', subagent_type: 'critic', run_in_background: false }
    const server = await modelServer([{ user: 'ask the critic', answer: { toolCalls: [{ name: 'Agent', input }] } }])
    closeAfterTest(server.close)
    const { adapter } = startTestClaude(home, server, { subagentModel: () => 'chosen-for-all' })
    const session = await adapter.startSession(claudeTestStart(workingDir))
    const turn = await new ReadConversation(session).turn('ask the critic')
    // Only the critic's own prompt holds this sentence, which tells its requests from those of the
    // main conversation.
    const asked = server.requests.filter(({ body }) => JSON.stringify(body).includes('You find faults.'))
    expect(asked[0]?.body).toMatchObject({ model: expected })
    const whileItWorked = turn.slice(
      0,
      turn.findIndex(({ type }) => type === 'tool_result'),
    )
    const { usedSoFar }: StatusWithUse = dataOf(whileItWorked, 'status').at(-1) ?? { status: '', isRunning: false }
    expect(usedSoFar?.byModel?.map(({ model }) => model)).toContain(expected)
  },
  40_000,
)
