import fs from 'node:fs'
import path from 'node:path'
import type { StandingPermission } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestDir } from '../foundation/testProcesses'
import { createTestDatabase } from '../localDb/testing/testDatabase'
import { StandingPermissions } from './standing'
import { serveStandingPermissions } from './standingRequests'

type Handlers = Readonly<Record<'list' | 'takeBack', (...args: unknown[]) => Promise<readonly StandingPermission[]>>>

test('what the app and Claude Code both allow is taken back from each by itself', async () => {
  const database = await createTestDatabase()
  onTestFinished(database.close)
  const folder = makeTestDir()
  fs.mkdirSync(path.join(folder, '.claude'))
  const settings = path.join(folder, '.claude/settings.local.json')
  fs.writeFileSync(settings, JSON.stringify({ permissions: { allow: ['Bash(make)'] } }))
  // The row has to pass the query of the list, which wants the kind 'cc' and a folder that isn't
  // empty. Without it the settings file would never be read.
  const insert = `INSERT INTO sessions (id, title, agent_kind, working_dir, created_at, updated_at)
    VALUES ('s', '', 'cc', ?, 1, 1)`
  await database.client.exec(insert, [folder])
  const standing = new StandingPermissions(makeTestDir())
  standing.add({ folder, toolName: 'Bash', content: 'make' })
  let handlers: Handlers | undefined
  const onClaudeRuleRemoved = vi.fn()
  const router = {
    serve(_: unknown, served: { standingPermissions: Handlers }) {
      handlers = served.standingPermissions
      return () => {}
    },
  }
  const captureOwner = () => ({ db: database.client, isCurrent: () => true, push: () => {} })
  serveStandingPermissions(router as never, captureOwner, standing, onClaudeRuleRemoved)

  // The app's own permissions come before Claude's, so the order tells which is which although
  // both have the content "make".
  const [own, claudes] = (await handlers?.list()) ?? []
  expect([own?.content, claudes?.content]).toEqual(['make', 'make'])
  // Comparing with the whole entry, its id included, shows that the app's own one was neither
  // removed nor written anew.
  expect(await handlers?.takeBack(undefined, claudes?.id)).toEqual([own])
  expect(fs.readFileSync(settings, 'utf8')).not.toContain('make')
  expect(await handlers?.takeBack(undefined, own?.id)).toEqual([])
  // Only the first of the two went through the settings file. The second was found in the app's
  // store, which mustn't call back.
  expect(onClaudeRuleRemoved).toHaveBeenCalledOnce()
})
