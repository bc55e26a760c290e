/*
 * Makes small Git repositories and opens sessions in worktrees of them. The worktree is created
 * through the bridge in the page, and the session then starts in the folder that this answers.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { openConversation } from './conversation'
import type { RunningApp } from './host'

/**
 * The identity holds for this call alone, so commits work without any Git settings of the user. A
 * failing command throws.
 */
export const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], { cwd, encoding: 'utf8' })

/** With one commit, and with a name for those of the user. */
export function makeRepository(folder: string): string {
  fs.mkdirSync(folder, { recursive: true })
  // The branch is named here because `openInWorktree` starts from `main`, whatever Git's default
  // is.
  git(folder, 'init', '-q', '-b', 'main')
  git(folder, 'config', 'user.name', 'T')
  git(folder, 'config', 'user.email', 't@localhost')
  fs.writeFileSync(path.join(folder, 'plants.txt'), 'fern\n')
  git(folder, 'add', '.')
  git(folder, 'commit', '-qm', 'first')
  return folder
}

/** A session that works in a worktree of its own, opened in the window. Answers where that lies. */
export async function openInWorktree({ page }: RunningApp, project: string, name: string): Promise<string> {
  // The function runs in the page and can't see variables from here, so both values are passed in.
  // An error thrown there rejects this call.
  const { address, folder } = await page.evaluate(
    async ({ project, name }) => {
      const { maker, worktrees } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const sessionId = crypto.randomUUID()
      const made = await worktrees.create({ sessionId, baseRepo: project, name, sourceBranch: 'main' })
      if (!made.ok) throw new Error(made.error.message)
      await maker.createSession({
        id: sessionId,
        agentKind: 'claude-code',
        workingDir: made.meta.workingDir,
        workspaceKind: 'project',
        model: 'scripted-model',
        providerId: 'scripted',
        effort: null,
        permissionMode: 'ask',
      })
      return { address: `#/cc-agent/${sessionId}`, folder: made.meta.path }
    },
    { project, name },
  )
  await openConversation(page, address)
  return folder
}
