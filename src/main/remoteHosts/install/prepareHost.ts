/*
 * Gets a host ready to run an agent. A probe script tells what is there, an install script adds
 * Node and the agent where either is missing, and an upload adds the keeper. The scripts answer in
 * keyword lines, which are gathered into a state. The probe has to come first, since the install
 * folder it reports begins each path that prepare returns. Where the host can't fetch a package,
 * this computer fetches it, uploads it and runs the install script again.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { InstallEvent } from '@marnu/maker-shared/remoteHosts/install'
import { quoteForShell } from '@marnu/maker-shared/shellQuotes'
import type { HostPackages, Machine, PinnedPackage } from '../../agents'
import { createLineReader } from '../../foundation/lineReader'
import { SshError } from '../connection'
import type { RemoteHost } from '../types'
import { BRING_LIMIT_MS, INSTALL_LIMIT_MS, PROBE_LIMIT_MS, SERVER_SCHEMA, UPLOAD_LIMIT_MS } from './limits'
import { type AgentInstallState, agentFolder, parseHostProbe, parseProbeLine } from './probeLines'
import { INSTALL_SCRIPT, PI_PROBE_SCRIPT, PROBE_SCRIPT, UPLOAD_SCRIPT } from './scripts'

export interface InstallerOptions {
  readonly packagesFor: (kind: AgentKind, machine: Omit<Machine, 'node'>) => HostPackages | undefined
  /** The file of our own program for hosts. */
  readonly keeperFile: string
  /** Where hosts find packages that say nothing of that themselves; empty where nobody knows. */
  readonly findRegistry: () => Promise<string>
  /** Brings a package here, for a host that doesn't reach the registry. Its digest is compared here and there. */
  readonly fetchPackage: (wanted: PinnedPackage) => Promise<Uint8Array>
}

/** What a host has of ours, by its paths there. */
export interface PreparedHost {
  readonly installDir: string
  readonly node: string
  readonly keeper: string
  /** The agent's program. */
  readonly program: string
}

type Listen = (progress: InstallEvent) => void

const quote = (text: string) => quoteForShell(text, false)
/** As many words for a shell. */
export const words = (...args: readonly string[]) => args.map(quote).join(' ')

/** Puts Node, our own program and an agent on a host, each in the version that this computer has. */
export function createInstaller({ packagesFor, keeperFile, findRegistry, fetchPackage }: InstallerOptions) {
  // Read once and shared by all calls of this installer. The version is the first 16 hex digits of
  // the content's SHA-256, so a changed file goes to another folder on the host.
  const keeper = readFile(keeperFile).then((bytes) => ({
    bytes,
    version: createHash('sha256').update(bytes).digest('hex').slice(0, 16),
  }))
  // Whoever prepares a host hears of it.
  keeper.catch(() => undefined)

  /** What is there. Any machine answers the first question; the others need the versions that are for it. */
  async function probe(host: RemoteHost, kind: AgentKind) {
    const { version: keeperVersion } = await keeper
    const ask = async (...args: readonly string[]) => {
      const command = `bash -l -s -- ${words(SERVER_SCHEMA, ...args)}`
      return host.exec(command, { input: PROBE_SCRIPT, timeoutMs: PROBE_LIMIT_MS, label: 'probe' })
    }
    // Nearly all hosts are of this kind, and need no second question.
    const guess = packagesFor(kind, { platform: 'linux', arch: 'x64', libc: 'glibc' })
    // The order must match $2 to $6 of PROBE_SCRIPT. Without a package, four empty strings hold
    // the places so that the keeper's version still arrives as $6.
    const argsFor = (wanted: HostPackages | undefined) =>
      wanted
        ? [wanted.node.version, agentFolder(kind, wanted.version), wanted.program, wanted.version, keeperVersion]
        : ['', '', '', '', keeperVersion]
    let answer = await ask(...argsFor(guess))
    const { machine } = parseHostProbe(answer.stdout)
    if (!machine) {
      const said = answer.stderr.trim() || answer.stdout.trim()
      throw new SshError('SSH_INSTALL_FAILED', `agents can't run on this kind of host: ${said.slice(0, 200)}`)
    }
    const wanted = packagesFor(kind, machine)
    if (!wanted) {
      const { platform, arch, libc = '' } = machine
      throw new SshError(
        'SSH_INSTALL_FAILED',
        `there is no ${kind} for hosts of this kind (${platform} ${arch} ${libc})`,
      )
    }
    // The first answer about versions counts only if it was asked with the right ones. An arm64
    // host whose arguments equal the guess isn't asked twice.
    if (argsFor(guess).join() !== argsFor(wanted).join()) answer = await ask(...argsFor(wanted))
    const state: AgentInstallState = {}
    for (const line of answer.stdout.split('\n')) parseProbeLine(line, state)
    return { state, wanted, hasKeeper: parseHostProbe(answer.stdout).hasKeeper }
  }

  async function install(host: RemoteHost, kind: AgentKind, wanted: HostPackages, onProgress: Listen) {
    const registry = await findRegistry()
    // Each run begins with a fresh state, so an ERROR or UNREACHABLE from the first one can't
    // decide the outcome of the second.
    const run = async () => {
      const state: AgentInstallState = {}
      let unreachable: string | undefined
      const script = `${describe(kind, wanted)}${INSTALL_SCRIPT}`
      const versions = [kind === 'codex' ? wanted.version : '', kind === 'claude-code' ? wanted.version : '']
      const command = `bash -l -s -- ${words(kind, SERVER_SCHEMA, wanted.node.version, registry, ...versions)}`
      const { exitCode, stderr } = await runLines(host, command, script, (line) => {
        // "UNREACHABLE " has 12 characters, so the URL remains. Several downloads can fail side by
        // side, and the last one named is kept.
        if (line.startsWith('UNREACHABLE ')) unreachable = line.slice(12)
        const progress = parseProbeLine(line, state)
        if (progress) onProgress(progress)
      })
      return { state, unreachable, exitCode, stderr }
    }
    let answer = await run()
    if (answer.unreachable) {
      onProgress({
        kind: 'install-log',
        line: `${answer.unreachable} is out of the host's reach: this computer brings it`,
      })
      // Node is left out if the first run got it into its place. The agent's packages are all
      // brought, because the script removes its temporary folder when it exits, along with what it
      // had fetched.
      const all = [...(answer.state.nodeReady ? [] : [wanted.node]), ...wanted.packages.map(([, one]) => one)]
      for (const one of all) {
        const bytes = await fetchPackage(one)
        // The script looks for exactly this name, the digest in hex with .tgz, before it
        // downloads, and compares the digest of a brought file too. $HOME goes over as text and is
        // put in by UPLOAD_SCRIPT on the host.
        await uploadBundle(
          host,
          bytes,
          `$HOME/.tovra-server/${SERVER_SCHEMA}/incoming/${hexOf(one)}.tgz`,
          BRING_LIMIT_MS,
        )
      }
      answer = await run()
    }
    const { state, exitCode, stderr, unreachable } = answer
    if (exitCode === 0 && state.installed) return state
    const why = unreachable && `${unreachable} can't be reached`
    // The script's own ERROR line says most, then the address that failed, then stderr, and the
    // bare exit code is left for a script that said nothing.
    const message = state.error || why || stderr.trim().slice(0, 500) || `install exited ${exitCode}`
    onProgress({ kind: 'error', message })
    throw new SshError('SSH_INSTALL_FAILED', message)
  }

  return {
    /** How it stands with an agent, without changing anything. */
    probe: async (host: RemoteHost, kind: AgentKind): Promise<AgentInstallState> =>
      kind === 'pi' ? probePi(host, packagesFor) : (await probe(host, kind)).state,

    /** What is missing is installed. Fails with the reason. */
    async prepare(host: RemoteHost, kind: AgentKind, onProgress: Listen = () => undefined): Promise<PreparedHost> {
      onProgress({ kind: 'probe' })
      const { state, wanted, hasKeeper } = await probe(host, kind)
      // One missing part runs the whole script, which passes over what is there. Its returned
      // state isn't needed, as the install folder is known from the probe.
      if (!state.nodeReady || !state.installed) await install(host, kind, wanted, onProgress)
      const installDir = state.installDir ?? ''
      const { bytes, version } = await keeper
      // Has to be the path that PROBE_SCRIPT tests for MGR_READY, or the keeper would be uploaded
      // at each call.
      const keeperPath = `${installDir}/cc-manager/${version}/cc-mgr`
      if (!hasKeeper) await uploadBundle(host, bytes, keeperPath)
      return {
        installDir,
        node: `${installDir}/node-${wanted.node.version}/bin/node`,
        keeper: keeperPath,
        program: `${installDir}/${agentFolder(kind, wanted.version)}/${wanted.program}`,
      }
    },
  }
}

export type Installer = ReturnType<typeof createInstaller>

/** pi itself says its version. */
async function probePi(host: RemoteHost, packagesFor: InstallerOptions['packagesFor']): Promise<AgentInstallState> {
  const { version = '' } = packagesFor('pi', { platform: 'linux', arch: 'x64', libc: 'glibc' }) ?? {}
  const command = `bash -l -s -- ${words(SERVER_SCHEMA, version)}`
  const answer = await host.exec(command, { input: PI_PROBE_SCRIPT, timeoutMs: PROBE_LIMIT_MS, label: 'probe pi' })
  const state: AgentInstallState = {}
  for (const line of answer.stdout.split('\n')) parseProbeLine(line, state)
  // An ERROR line that was already noted stays, and stderr fills in only where there was none.
  if (answer.exitCode !== 0) state.error ??= answer.stderr.trim() || `probe exited ${answer.exitCode}`
  return state
}

/** Puts a file in its place on a host, whole or not at all. */
export async function uploadBundle(
  host: RemoteHost,
  bytes: Uint8Array,
  remotePath: string,
  timeoutMs = UPLOAD_LIMIT_MS,
): Promise<void> {
  // With bash -c the first word behind the script becomes $0, so "upload" is just a name, and path
  // and length arrive as $1 and $2. The script compares the length before it renames, so a broken
  // transfer doesn't replace the old file.
  const command = `bash -c ${words(UPLOAD_SCRIPT, 'upload', remotePath, String(bytes.byteLength))}`
  const { exitCode, stderr } = await host.exec(command, { input: bytes, timeoutMs, label: 'upload' })
  if (exitCode === 0) return
  throw new SshError('SSH_EXEC_FAILED', `remote bash exit=${exitCode}: ${stderr.trim().slice(0, 200) || '(no stderr)'}`)
}

/** What the script has to fetch, above it. */
function describe(kind: AgentKind, { version, packages, program, node }: HostPackages): string {
  // Five fields with blanks between them, in the order in which take_all reads them. Node's folder
  // is ".", so its tree lies directly in the part's folder and can be moved as one.
  const line = (part: string, folder: string, wanted: PinnedPackage) =>
    [part, folder, wanted.name, wanted.version, hexOf(wanted)].join(' ')
  const lines = [line('node', '.', node), ...packages.map(([folder, wanted]) => line('agent', folder, wanted))]
  // These names become shell assignments above the script, which runs under set -u and would stop
  // at one that isn't set.
  const values = { PACKAGES: lines.join('\n'), AGENT: agentFolder(kind, version), PROGRAM: program, VERSION: version }
  return Object.entries(values)
    .map(([name, value]) => `${name}=${quote(value)}\n`)
    .join('')
}

/** npm writes digests in Base64, the programs on hosts in hexadecimal. */
const hexOf = ({ integrity }: PinnedPackage) =>
  Buffer.from(integrity.slice(integrity.indexOf('-') + 1), 'base64').toString('hex')

/**
 * Sends a script to a streaming command and passes on its lines as they come, so progress shows
 * while it runs. Time limit, channel error and close may follow one another, but only the first
 * settles the promise.
 */
async function runLines(host: RemoteHost, command: string, input: string, onLine: (line: string) => void) {
  const channel = await host.execStream(command)
  return new Promise<{ readonly exitCode: number; readonly stderr: string }>((resolve, reject) => {
    let stderr = ''
    const fail = (message: string) => {
      clearTimeout(late)
      channel.kill()
      reject(new SshError('SSH_INSTALL_FAILED', message))
    }
    const late = setTimeout(() => fail('the installation takes too long'), INSTALL_LIMIT_MS)
    channel.onStdoutBytes(createLineReader({ onLine: (line) => onLine(line.trim()), onOversized: () => undefined }))
    channel.onStderr((text) => {
      // Keeps the last 4000 characters, so a talkative script can't fill the memory and the end of
      // its output survives.
      stderr = (stderr + text).slice(-4000)
    })
    channel.onError((error) => fail(error.message))
    channel.onClose(({ code }) => {
      clearTimeout(late)
      if (code === null) reject(new SshError('SSH_INSTALL_FAILED', 'the connection broke during the installation'))
      else resolve({ exitCode: code, stderr })
    })
    channel.write(input)
    channel.end()
  })
}
