/*
 * Builds a throwaway git repository with one session that works in it, and a review whose requests
 * go through a router as if a window had sent them. Git's work runs on the test's own thread
 * through `workHere`. A test changes files with `write`, `git` and `commit`, reads the result with
 * `look` or `see`, and passes the `seen` of the latter back with a write. `stop` belongs at the
 * end of each test, since the environment stubs, the database and the folder last until then.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { type RequestChannel, type ReviewSnapshot, reviewChannels } from '@marnu/maker-shared/channels'
import { vi } from 'vitest'
import { createRouter, type Router } from '../../foundation/router'
import { makeTestDir } from '../../foundation/testProcesses'
import type { DbClient } from '../../localDb'
import { createReview, type RepositoryWorker } from './index'
import { createRepositoryWork } from './repositoryWork'

/** Works without a thread, and so without a built script. */
export function workHere(): RepositoryWorker {
  const work = createRepositoryWork()
  // A spread of arguments cannot be matched to the one signature that `name` picks, so the casts
  // switch the check off here. Callers are still checked against the type of `ask`.
  const ask: RepositoryWorker['ask'] = (name, ...args) =>
    (work[name] as (...args: readonly unknown[]) => ReturnType<RepositoryWorker['ask']>)(...args) as never
  // Both ways of asking are one function, so pages get plain objects here, and `see` can read
  // their fields directly.
  return { ask, askForPage: ask, dispose: () => {} }
}

/** A repository of its own, reviewed by a window through the requests. Git sees nothing of this computer's settings. */
export async function startReview(database: { readonly client: DbClient; close(): void }) {
  const home = makeTestDir()
  // The blank in the name makes a path that is split at blanks fail in the tests.
  const root = path.join(home, 'work space')
  const env: Record<string, string> = {
    HOME: home,
    XDG_CONFIG_HOME: home,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: path.join(home, '.gitconfig'),
    GIT_AUTHOR_NAME: 'Ada',
    GIT_AUTHOR_EMAIL: 'ada@example.com',
    GIT_COMMITTER_NAME: 'Ada',
    GIT_COMMITTER_EMAIL: 'ada@example.com',
  }
  // The review's own git runs take their settings from the process, so this must come before the
  // first of them. The `git` helper below gets the same values handed over.
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  // A fixed `main` keeps branch names the same on every computer. Git refuses local paths as
  // submodule sources by default, and `allow = always` lifts that.
  fs.writeFileSync(
    path.join(home, '.gitconfig'),
    '[init]\n\tdefaultBranch = main\n[protocol "file"]\n\tallow = always\n',
  )
  fs.mkdirSync(root)

  const window = { id: 1, isAlive: () => true }
  const shell = { bridge: { onCall: () => () => {} }, windows: { all: () => [] } }
  const router: Router = createRouter(shell as unknown as Parameters<typeof createRouter>[0])
  // Collects what the opener was asked to open. `push` answers the new length, at least 1, so
  // `openPath` always answers an empty string.
  const opened: string[] = []
  const review = createReview({
    router,
    captureOwner: () => ({ db: database.client, isCurrent: () => true, push: () => {} }),
    dialogs: { showMessageBox: async () => 0, openDirectory: async () => null },
    opener: { openPath: async (file) => (opened.push(file) ? '' : 'no') },
    text: (key) => key,
    worker: workHere(),
  })
  // Without this row the scope is `no-session`. It has no worktree, so the review starts from
  // `root` until `agentUsed` names another folder.
  await database.client.exec(
    "INSERT INTO sessions (id, title, created_at, updated_at, working_dir) VALUES ('s1', '', 1, 1, ?)",
    [root],
  )

  // Throws when git exits with anything but 0. Apart from PATH, it sees only the variables listed
  // above.
  const git = (...args: readonly string[]) =>
    execFileSync('git', args, { cwd: root, env: { PATH: process.env.PATH, ...env }, stdio: 'pipe' }).toString()
  git('init', '-q')

  async function ask<F extends (...args: never[]) => unknown>(
    channel: RequestChannel<F>,
    ...args: Parameters<F>
  ): Promise<Awaited<ReturnType<F>>> {
    const caller = { kind: 'window', window } as unknown as Parameters<Router['dispatch']>[0]
    return (await router.dispatch(caller, channel.name, args)) as Awaited<ReturnType<F>>
  }
  const { review: channels } = reviewChannels
  const look = (ignoreWhitespace = false) => ask(channels.data, { sessionId: 's1', ignoreWhitespace })

  return {
    home,
    root,
    git,
    ask,
    channels,
    look,
    opened,
    write(name: string, content: string | Buffer) {
      fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
      fs.writeFileSync(path.join(root, name), content)
    },
    read: (name: string) => fs.readFileSync(path.join(root, name), 'utf8'),
    exists: (name: string) => fs.existsSync(path.join(root, name)),
    commit(message = 'a commit') {
      // Takes new and deleted files along too. With nothing changed, the commit fails and throws.
      git('add', '-A')
      git('commit', '-qm', message)
    },
    /** What a page shows, and what it sends back with a write. */
    async see() {
      const data = await look()
      const { staged, unstaged } = data.diffs
      const find = (list: typeof staged) => (name: string) => {
        const diff = list.find((one) => one.path === name)
        // Fails with the paths that are there, which tells more than an undefined diff later on.
        if (!diff) throw new Error(`${name} is not among ${list.map((one) => one.path).join()}`)
        return diff
      }
      return { seen: data.status?.snapshot as ReviewSnapshot, staged: find(staged), unstaged: find(unstaged), data }
    },
    /** A tool call of the agent. */
    async agentUsed(toolName: string, input: Readonly<Record<string, unknown>>, createdAt = 1) {
      // The id comes from the time, so calls in one test need different times. The highest is read
      // as the newest.
      const id = `tool ${createdAt}`
      await database.client.exec(
        `INSERT INTO messages (id, client_id, session_id, role, content, created_at) VALUES (?, ?, 's1', 'tool_use', ?, ?)`,
        [id, id, JSON.stringify({ toolUseId: id, toolName, input }), createdAt],
      )
    },
    stop() {
      review.dispose()
      database.close()
      vi.unstubAllEnvs()
      fs.rmSync(home, { recursive: true, force: true })
    },
  }
}

export type TestReview = Awaited<ReturnType<typeof startReview>>
