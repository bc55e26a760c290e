// What `npm start` and `npm test` need before they can work on a fresh clone. Node's own modules only.
import crypto from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { root, run } from './run.mjs'

/** Ends with one sentence instead of a stack. */
export function fail(sentence) {
  process.stderr.write(`${sentence}\n`)
  process.exit(1)
}

const REASONS = {
  EACCES: 'may not be written: start as the user to whom the project belongs',
  EPERM: 'may not be written: start as the user to whom the project belongs',
  EROFS: 'can not be written: copy the project to another disk',
  ENOSPC: 'can not be written, since the disk is full: free some space and start again',
}

/** What the surroundings refuse ends with a sentence, too; only faults of the commands themselves show a stack. */
process.on('uncaughtException', (error) => {
  if (error.code === 'ENOENT' && error.syscall === 'spawn npm') {
    fail('npm is missing: it comes with Node.js, or with the package "npm" on Debian.')
  }
  const reason = REASONS[error.code]
  fail(reason ? `${error.path ?? root} ${reason}.` : (error.stack ?? String(error)))
})

export function requireNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  // The odd versions between were never kept up, and the packages leave them out.
  const isFit = (major === 20 && minor >= 19) || (major === 22 && minor >= 12) || major > 22
  if (isFit) return
  fail(
    `Marnu needs Node.js 20.19, 22.12 or newer, and this is ${process.versions.node}: install a newer one and start again.`,
  )
}

/** Installs the packages when they are missing or when the lock file has changed since. */
export function installPackages() {
  const manifests = fs.readdirSync(path.join(root, 'packages')).map((name) => `packages/${name}/package.json`)
  return install('Installing packages', '.', ['package.json', 'package-lock.json', ...manifests])
}

/** Codex and pi, as a user may have them. Only tests and the list of models need them. */
export const installTestAgents = () => installFolder('Installing the agents for the tests', 'e2e/agents')

/** What `npm run check` judges regular expressions with. */
export const installPatternCheck = () =>
  installFolder('Installing the check of regular expressions', 'scripts/slowPatterns')

const installFolder = (what, folder) => install(what, folder, [`${folder}/package.json`, `${folder}/package-lock.json`])

async function install(what, folder, manifests) {
  const stamp = path.join(folder, 'node_modules/.installed')
  const wanted = digest(manifests.map((file) => readText(file)))
  if (readText(stamp) === wanted) return
  // `ci` begins by deleting what is there; for a small change `install` is quicker and follows the lock file as well.
  const verb = readText(stamp) ? 'install' : 'ci'
  const command = [verb, '--no-audit', '--no-fund', '--loglevel=error']
  const result = await withProgress(what, () => run(npm(), command, { cwd: path.join(root, folder) }))
  if (result.code !== 0) {
    fail(`${tail(result.output)}\nThe packages could not be installed: look at the lines above, then start again.`)
  }
  fs.writeFileSync(path.join(root, stamp), wanted)
}

/** Builds host, workers, bridge and pages when a source has changed since the last build. */
export async function build() {
  const sources = ['src', 'packages', 'resources', 'scripts/build.mjs', 'scripts/lib', 'package-lock.json']
  // The compiled form of the code belongs to one version of Node.
  const wanted = digest([process.version, ...sources.flatMap((source) => describe(path.join(root, source)))])
  if (readText('dist/.built') === wanted) return
  fs.rmSync(path.join(root, 'dist/.built'), { force: true })
  const result = await withProgress('Building', () => run(process.execPath, [path.join(root, 'scripts/build.mjs')]))
  if (result.code !== 0) fail(`${tail(result.output)}\nThe build failed: look at the lines above.`)
  fs.writeFileSync(path.join(root, 'dist/.built'), wanted)
}

/** Finds the browser that shows the windows, or installs one where that is possible without asking. */
export async function requireBrowser() {
  const { explainMissingBrowser, findBrowser } = await import(path.join(root, 'dist/tools/findBrowser.js'))
  if (await findBrowser()) return
  const isInstalled = !process.env.TOVRA_SHELL_BROWSER && (await installDebianPackages(['chromium']))
  if (!isInstalled || !(await findBrowser())) fail(explainMissingBrowser())
}

/**
 * True when the packages are there afterwards. Only root on a Debian-like system can install without asking. What nobody
 * must wait for is fetched within a limit.
 */
export async function installDebianPackages(names, { limitMs } = {}) {
  if (process.getuid?.() !== 0 || !fs.existsSync('/usr/bin/apt-get')) return false
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const result = await withProgress(`Installing ${names.join(', ')}`, async () => {
    const install = ['install', '-y', '-qq', '--no-install-recommends', ...names]
    await run('apt-get', ['update', '-qq'], { env, limitMs })
    const fetched = await run('apt-get', [...install, '--download-only'], { env, limitMs })
    // This is never broken off: half a package would stand in the way of every other.
    return fetched.code === 0 ? run('apt-get', [...install, '--no-download'], { env }) : fetched
  })
  if (result.code !== 0) process.stderr.write(`${tail(result.output)}\n`)
  return result.code === 0
}

/** Says what is going on, and how long it has taken when it takes long. */
async function withProgress(what, work) {
  const started = Date.now()
  const seconds = () => Math.round((Date.now() - started) / 1000)
  process.stderr.write(`${what} …\n`)
  const timer = setInterval(() => process.stderr.write(`${what} … ${seconds()} s\n`), 10_000)
  try {
    return await work()
  } finally {
    clearInterval(timer)
  }
}

const npm = () => (process.platform === 'win32' ? 'npm.cmd' : 'npm')
const tail = (output) => output.trimEnd().split('\n').slice(-25).join('\n')
const digest = (parts) => crypto.createHash('sha256').update(parts.join('\0')).digest('hex')

function readText(file) {
  try {
    return fs.readFileSync(path.join(root, file), 'utf8')
  } catch {
    return '' // missing counts as different from everything
  }
}

/** Path, size and time of every file below a path. */
function describe(target) {
  const stat = fs.statSync(target)
  if (!stat.isDirectory()) return [`${target} ${stat.size} ${stat.mtimeMs}`]
  return fs
    .readdirSync(target)
    .filter((name) => name !== 'node_modules' && !/\.test\.tsx?$/.test(name))
    .flatMap((name) => describe(path.join(target, name)))
}
