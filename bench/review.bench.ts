/*
 * Builds a repository of 50,000 files with 2,000 changes, then lets the host's review and plain
 * git commands take turns at describing it. It prints the median times of both, and the longest
 * pause of the host's event loop as noted by a script loaded into it. The order matters: the files
 * are committed before they are changed, and the session is written to the database between two
 * runs of the host. The home is removed even if a step fails.
 */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import Sqlite from 'better-sqlite3'
import { attachToApp, closedEnvironment, launchHost, makeHome } from '../e2e/support/host'
import { addSession } from '../src/main/localDb/schema/testRows'
import { median, printFigure } from './support/figure'

// How long the review of a large repository takes, against git that is asked for the same by hand, and whether others
// get their answers from the host meanwhile.

const ROUNDS = 7
const FILES = 50_000
const CHANGED = 2_000
const home = makeHome()
const project = path.join(home, 'project')
const env = { ...closedEnvironment(home), GIT_CONFIG_NOSYSTEM: '1' }
/** Nothing of git goes on by itself, which would change what is measured. */
const SETTINGS = ['user.name=a', 'user.email=a@b', 'maintenance.auto=false'].flatMap((setting) => ['-c', setting])
/**
 * Runs in the project folder, which has to exist before the first call. The larger buffer is
 * needed because execFile fails once the output passes its default limit of 1 MiB.
 */
const git = (...args: string[]) =>
  promisify(execFile)('git', [...SETTINGS, ...args], {
    ...{ cwd: project, env, maxBuffer: 64 * 1024 * 1024 },
  })

try {
  makeProject()
  await git('init', '-q')
  await git('add', '.')
  await git('commit', '-qm', 'first')
  await changeFiles()
  await measure()
} finally {
  fs.rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
process.exit(0)

function makeProject(): void {
  for (let file = 0; file < FILES; file++) {
    const folder = path.join(project, `part${file % 50}/folder${file % 1000}`)
    // As 50 divides 1,000, the rest by 1,000 decides the whole path: file 1234 goes to
    // part34/folder234. The first 1,000 files therefore make all the folders, and each gets 50
    // files.
    if (file < 1000) fs.mkdirSync(folder, { recursive: true })
    fs.writeFileSync(path.join(folder, `file${file}.txt`), `line of ${file}\n`.repeat(40))
  }
}

/** Half of them changed, a quarter staged, a quarter new. */
async function changeFiles(): Promise<void> {
  // Appending changes a file that is there and creates one that isn't, so a new name makes an
  // untracked file.
  const change = (file: number, name = `file${file}.txt`) =>
    fs.appendFileSync(path.join(project, `part${file % 50}/folder${file % 1000}`, name), 'more\n')
  for (let file = 0; file < CHANGED / 4; file++) change(file)
  // Has to come before the other changes, or they would be staged too. Files 0 to 499 are staged,
  // 500 to 1499 stay unstaged, and 1500 to 1999 lend their folders to the new ones.
  await git('add', '.')
  for (let file = CHANGED / 4; file < (CHANGED * 3) / 4; file++) change(file)
  for (let file = (CHANGED * 3) / 4; file < CHANGED; file++) change(file, `new${file}.txt`)
}

async function measure(): Promise<void> {
  // A whole run of the host comes first, so that the session is added to a database the host has
  // already set up and let go of.
  await (await launchHost(home).then(attachToApp)).quit()
  const database = new Sqlite(path.join(home, 'data/marnu-local.db'))
  addSession(database, 'large', {
    title: 'Large',
    working_dir: project,
    created_at: Date.now(),
    updated_at: Date.now(),
  })
  database.close()
  const pauses = path.join(home, 'pauses')
  const script = path.resolve('bench/support/watchPauses.cjs')
  const watched = { NODE_OPTIONS: `--require=${script}`, MARNU_PAUSES: pauses }
  const app = await launchHost(home, { env: watched }).then(attachToApp)
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round <= ROUNDS; round++) {
    // The clock runs inside the page, so the way from this process to the page isn't counted.
    const ours = await app.page.evaluate<[number, number]>(`(async () => {
      const started = performance.now()
      const { summary } = await hostBridge.review.data({ sessionId: 'large' })
      return [performance.now() - started, summary.totalFiles]
    })()`)
    // 500 staged, 1,000 unstaged and 500 new files make 2,000. The time of an incomplete answer
    // would mean nothing.
    if (ours[1] !== CHANGED) throw new Error(`the review shows ${ours[1]} files`)
    const started = performance.now()
    await git('status', '--porcelain=2', '-z', '--branch', '--untracked-files=all')
    // One diff counts the lines of unstaged changes, the other those of staged ones. They run side
    // by side, after the status.
    await Promise.all([git('diff', '--numstat', '-z'), git('diff', '--cached', '--numstat', '-z')])
    // The first round brings the files into memory, and the start has pauses of its own.
    if (round === 0) {
      app.host.kill('SIGUSR2')
      continue
    }
    times[0].push(ours[0])
    times[1].push(performance.now() - started)
  }
  // The second signal ends the measuring, so that pauses while the host shuts down don't count.
  // The script writes its file when the process exits, which is why it is read after quit.
  app.host.kill('SIGUSR2')
  await app.browser.close().catch(() => {}) // it may have ended by itself
  await app.quit()
  printFigure('review of 2,000 changes among 50,000 files, ms, against git', median(times[0]), median(times[1]), {
    times: 1.3,
  })
  const longest = Number(fs.readFileSync(pauses, 'utf8'))
  printFigure('review of a large repository: longest pause of the host, ms', longest, undefined, { atMost: 20 })
}
