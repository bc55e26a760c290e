import fs from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import { runProgram } from '@marnu/host-files/runProgram'
import type { PiPackageFailure } from '@marnu/maker-shared/channels'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { RegisterAgentProcess } from '../../processes'
import type { PiProgram } from '../rpc/localTransport'
import type { PiPackageSetting } from './packageSetting'

/** Some packages bring hundreds of others along, over whatever line there is. */
const LIMIT_MS = 10 * 60_000
const START_LIMIT_MS = 60_000
const MAX_OUTPUT = 32_000
const MAX_DETAIL = 500

/** How pi fetches: without running anything that comes with it. */
const FETCHING_NPM = ['npm', '--ignore-scripts']
/**
 * What git begins a repository with. It leaves out ".npmrc", which could name programs to npm, and addresses with secrets of
 * the environment in them.
 */
const GIT_TEMPLATE = {
  config: '[core]\nsparseCheckout = true\n',
  'info/sparse-checkout': '/*\n!.[nN][pP][mM][rR][cC]\n',
}

export interface PackageProgramsOptions {
  readonly program: () => Promise<PiProgram>
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  readonly registerProcess?: RegisterAgentProcess
  /** Ends whatever runs. */
  readonly signal: AbortSignal
}

/** The program did not do what it was asked for. */
export class PackageProgramError extends Error {
  readonly failure: PiPackageFailure

  constructor(failure: PiPackageFailure, output: string) {
    super(lastWords(output))
    this.failure = failure
  }
}

/** Runs pi and npm for packages, each in the package's own folder. */
export class PackagePrograms {
  readonly #options: PackageProgramsOptions
  #version: { readonly program: string; readonly answer: Promise<string> } | undefined

  constructor(options: PackageProgramsOptions) {
    this.#options = options
  }

  /** Lets pi fetch a package into an empty folder, and answers where in it the package lies. */
  async fetch(source: string, home: string): Promise<string> {
    await fs.writeFile(path.join(home, 'settings.json'), JSON.stringify({ npmCommand: FETCHING_NPM }))
    const template = path.join(home, 'git-template')
    await fs.mkdir(path.join(template, 'info'), { recursive: true })
    for (const [name, text] of Object.entries(GIT_TEMPLATE)) await fs.writeFile(path.join(template, name), text)
    await this.#runPi(['install', source, '--no-approve'], home, LIMIT_MS, { GIT_TEMPLATE_DIR: template })
    await fs.rm(template, { recursive: true })
    // Its list names the package, and below it where that lies.
    const place = /^ {4}(\S.*)$/m.exec(await this.#runPi(['list', '--no-approve'], home))?.[1]
    const [realHome, realPlace] = await Promise.all([home, place ?? home].map((folder) => fs.realpath(folder)))
    if (!realHome || !realPlace || realPlace === realHome || !isWithin(realHome, realPlace)) {
      throw new PackageProgramError('failed', 'the package was not installed where it belongs')
    }
    return path.join(home, path.relative(realHome, realPlace))
  }

  /** A pi that can't load one of its extensions doesn't start at all, so each is tried in one that does nothing else. */
  async tryToLoad(setting: PiPackageSetting, folder: string): Promise<void> {
    await fs.mkdir(folder, { recursive: true, mode: 0o700 })
    await fs.writeFile(path.join(folder, 'settings.json'), JSON.stringify({ packages: [setting] }))
    try {
      await this.#runPi(['--mode', 'rpc', '--no-session', '--no-approve', '--offline'], folder, START_LIMIT_MS)
    } catch (error) {
      if (!(error instanceof PackageProgramError) || error.failure === 'timed-out') throw error
      throw new PackageProgramError('does-not-load', error.message)
    }
  }

  /** Which pi the packages will run with; unknown when it doesn't say. Asked once, until there is another one. */
  async piVersion(folder: string): Promise<string | undefined> {
    try {
      const { command, args } = await this.#options.program()
      const states = [command, ...args].map(async (file) => [file, (await fs.stat(file).catch(() => null))?.mtimeMs])
      const program = JSON.stringify(await Promise.all(states))
      if (this.#version?.program !== program) {
        this.#version = { program, answer: this.#runPi(['--version'], folder) }
      }
      return /(?<!\d)\d+\.\d+\.\d+\S*/.exec(await this.#version.answer)?.[0]
    } catch {
      this.#version = undefined
      return undefined
    }
  }

  async #runPi(
    args: readonly string[],
    home: string,
    limitMs?: number,
    more?: Readonly<Record<string, string>>,
  ): Promise<string> {
    const { command, args: first } = await this.#options.program()
    return this.#run(command, [...first, ...args], home, limitMs, { PI_CODING_AGENT_DIR: home, ...more })
  }

  /** The arguments are ours alone: on Windows npm is a script, which needs a shell. */
  runNpm(args: readonly string[], folder: string): Promise<string> {
    const isWindows = process.platform === 'win32'
    const [command, first] = isWindows ? [process.env.ComSpec ?? 'cmd.exe', ['/d', '/s', '/c', 'npm']] : ['npm', []]
    return this.#run(command, [...first, ...args], folder)
  }

  async #run(
    command: string,
    args: readonly string[],
    cwd: string,
    limitMs = LIMIT_MS,
    more: Readonly<Record<string, string>> = {},
  ): Promise<string> {
    const { environment, registerProcess, signal } = this.#options
    const env = { ...withoutOwnPlaces(await environment()), NO_COLOR: '1', GIT_TERMINAL_PROMPT: '0', ...more }
    signal.throwIfAborted()
    const { exitCode, timedOut, output } = await runProgram(command, args, {
      cwd,
      env,
      timeoutMs: limitMs,
      signal,
      maxOutputChars: MAX_OUTPUT,
      onStart: registerProcess && ((pid) => registerProcess(pid, 'pi')),
    }).catch((error: unknown) => ({ exitCode: null, timedOut: false, output: String(error) }))
    if (exitCode === 0) return output
    throw new PackageProgramError(timedOut ? 'timed-out' : readFailure(output), output)
  }
}

/** They would lead pi to the user's own packages, or keep it from the network. */
const withoutOwnPlaces = (environment: Readonly<Record<string, string>>) =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => !/^(?:PI_|FORCE_COLOR$)/.test(name)))

/** Nobody explains a failure at such length. */
const MAX_LINE = 2000

const FAILURES: readonly [failure: PiPackageFailure, words: RegExp][] = [
  ['program-missing', /\bspawn \S+ ENOENT\b|'npm' is not recognized/],
  ['version-not-found', /\betarget\b|no matching version|\bversion\b.*not found|did not match any file\(s\) known/i],
  ['package-not-found', /\be404\b|(?:package|repository)\b.*not found|404 not found|does not exist/i],
  [
    'source-unavailable',
    /\b(?:enotfound|eai_again|econnrefused|etimedout)\b|network|fetch failed|could not (?:resolve|read)|unable to access/i,
  ],
]

function readFailure(output: string): PiPackageFailure {
  const lines = output.split('\n').map((line) => line.slice(0, MAX_LINE))
  return FAILURES.find(([, words]) => lines.some((line) => words.test(line)))?.[0] ?? 'failed'
}

/** What a program says last about its failure, without secrets. */
function lastWords(output: string): string {
  const lines = output.split('\n').map((line) => line.trim())
  const telling = lines.filter(
    (line) => /error|fatal/i.test(line) && !/complete log of this run|failed with code/i.test(line),
  )
  return redactSensitiveText((telling.length ? telling : lines.filter(Boolean)).slice(-3).join('\n')).slice(-MAX_DETAIL)
}
