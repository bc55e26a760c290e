/*
 * Runs pi with extensions from the user's own folder, against a model server that makes it call
 * bash. Whether the file "forbidden" exists afterwards tells whether the guard extension was at
 * work. The runs share one home and one list of questions, so an answer given in the first counts
 * in the second.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { FolderTrustRequest } from '@marnu/maker-shared/interactions'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import { piTestStart, startTestPi } from './testing'

/**
 * Returning undefined lets a call pass, as happens for tools whose input has no command.
 */
const GUARD = `export default (pi) => pi.on('tool_call', ({ input }) =>
  input.command?.includes('forbidden') ? { block: true, reason: 'the guard says no' } : undefined)`

it("the user's own extensions work here once they have been shown, also one that forbids something", async () => {
  // The temporary folder can lie behind a link, and the paths are compared as text below.
  const home = fs.realpathSync(freshHome())
  const workingDir = path.join(home, 'work')
  const write = (name: string, text: string) => {
    fs.mkdirSync(path.dirname(path.join(home, name)), { recursive: true })
    fs.writeFileSync(path.join(home, name), text)
  }
  fs.mkdirSync(workingDir)
  write('.pi/agent/extensions/guard.ts', GUARD)
  write('more/index.ts', "export default (pi) => pi.registerCommand('more', { handler: async () => {} })")
  // "../../more" starts at .pi/agent and so leads to "more" in the home. The entry with a minus is
  // dropped, while the missing none.ts is still listed, which makes three programs with guard.ts.
  write('.pi/agent/settings.json', '{ "extensions": ["~/none.ts", "../../more", "-builtin:mcp"] }')
  const server = await modelServer([
    { toolResult: /^/, answer: { text: 'seen' } },
    { user: 'RUN', answer: { toolCalls: [{ name: 'bash', input: { command: 'touch forbidden' } }] } },
  ])
  closeAfterTest(server.close)
  const { adapter } = startTestPi(home, server)
  const asked: FolderTrustRequest[] = []
  const run = async (behavior: 'allow' | 'deny') => {
    const session = await adapter.startSession({ ...piTestStart(workingDir), sessionId: `${behavior}-${asked.length}` })
    // Only questions about folder trust are counted and get the wanted answer; all others are
    // allowed, so nothing but the guard stops the command.
    session.setInteractionResolver(async (request) => {
      if (request.kind !== 'folder_trust') return { kind: 'permission', behavior: 'allow' }
      asked.push(request)
      return { kind: 'folder_trust', behavior }
    })
    await new ReadConversation(session).turn('RUN')
    const commands = await adapter.listAgentSkills?.({ workingDir, sessionId: session.id })
    await session.close({ reason: 'test' })
    return { hasRun: fs.existsSync(path.join(workingDir, 'forbidden')), names: commands?.map(({ name }) => name) }
  }
  expect(await run('allow')).toMatchObject({ hasRun: false, names: expect.arrayContaining(['more']) })
  expect(server.requests.at(-1)?.toolResults.join()).toContain('the guard says no')
  // It is the user's own: they change it without being asked again.
  write('.pi/agent/extensions/guard.ts', `${GUARD}\n// changed`)
  // A "deny" would count only if the question came again. The list below still has its single
  // entry from the first run.
  await run('deny')
  expect(asked).toMatchObject([
    { folder: path.join(home, '.pi/agent'), programs: [{ kind: 'own_extension', name: 'guard.ts' }, {}, {}] },
  ])
  // With the stored answer gone the question comes again. This time it is denied, the guard isn't
  // loaded and the command runs.
  fs.rmSync(path.join(home, 'data/trusted-folders.json'))
  expect(await run('deny')).toMatchObject({ hasRun: true })
}, 40_000)
