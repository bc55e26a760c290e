/*
 * Asks `ssh -G` what a connection to one host would use and lays the answer over the record that
 * the configuration reader made. The printed lines are gathered into lists by keyword, then
 * combined with that record; identity files have their tokens filled in on the way. A refusal by
 * ssh or an unknown token ends up as `unsupportedReason` in the record, not as an exception.
 */
import os from 'node:os'
import path from 'node:path'
import type { askProgram } from '../../foundation/shortPrograms'
import type { Logger } from '../../foundation/types'
import type { SshHostConfig } from '../types'
import { expandIdentityFile, type FingerprintCache, resolveCompleteFingerprintSet } from './identityFiles'
import { type LocalUser, sshFolderOf } from './localUser'
import { proxyProblem, withoutNone } from './readConfig'

const LIMIT_MS = 10_000
const MAX_COMPLAINT_LENGTH = 300

interface EffectiveOptions {
  readonly userConfigPath: string
  readonly user: LocalUser
  readonly ask: typeof askProgram.call
  readonly log: Logger
}

/**
 * What a connection to a host uses, as OpenSSH itself understands the configuration. It runs the commands of
 * `Match exec`, as `ssh` does: so this is asked for a connection only, never for a list.
 */
export async function resolveEffectiveConfig(
  config: SshHostConfig,
  { userConfigPath, user, ask, log }: EffectiveOptions,
): Promise<SshHostConfig> {
  // `-G` prints the settings and ends without connecting. The `--` keeps an alias that begins with
  // a dash from being taken for an option.
  const answer = await ask({
    file: 'ssh',
    args: ['-G', '-T', ...fileArguments(userConfigPath), '--', config.alias],
    env: { ...user.env },
    timeoutMs: LIMIT_MS,
  })
  if (answer.failure?.code === 'ENOENT') return config // a computer without OpenSSH has a configuration all the same
  if (answer.failure) {
    const said = answer.stderr.trim().slice(-MAX_COMPLAINT_LENGTH) || answer.failure.text
    log.warn('ssh refuses its configuration', { hostId: config.id, error: said })
    const known = config.sshAuthentication ?? { identitiesOnly: false, configuredIdentityFiles: [] }
    return { ...config, sshAuthentication: { ...known, unsupportedReason: `ssh refuses its configuration: ${said}` } }
  }
  return combine(config, readSettings(answer.stdout), user)
}

/** OpenSSH looks into the home of the system's list of users, whatever the environment says. */
function fileArguments(userConfigPath: string): readonly string[] {
  // With `-F`, ssh leaves out the system-wide configuration, so the option is passed only for a
  // file that ssh wouldn't take by itself.
  const isOwn = userConfigPath === path.join(sshFolderOf({ home: os.userInfo().homedir }), 'config')
  return isOwn ? [] : ['-F', userConfigPath]
}

type Settings = ReadonlyMap<string, readonly string[]>

function readSettings(output: string): Settings {
  const settings = new Map<string, string[]>()
  for (const line of output.split('\n')) {
    // Only the first blank divides: `identityfile /keys/my key` gives the value `/keys/my key`. A
    // keyword that comes again adds to its list, in the order printed.
    const length = line.search(/ |$/)
    const keyword = line.slice(0, length)
    const value = line.slice(length + 1).trim()
    const values = settings.get(keyword)
    if (values) values.push(value)
    else settings.set(keyword, [value])
  }
  return settings
}

async function combine(config: SshHostConfig, settings: Settings, user: LocalUser): Promise<SshHostConfig> {
  const first = (keyword: string) => settings.get(keyword)?.[0]
  // Taken out of `rest` so that an earlier value doesn't survive where ssh reports none; those
  // that hold are put back below.
  const { proxyJump: _jump, hostKeyAlias: _key, identityFile: _file, sshAuthentication, ...rest } = config
  const proxyJump = withoutNone(first('proxyjump'))
  const hostKeyAlias = withoutNone(first('hostkeyalias'))
  const identityAgent = first('identityagent') ?? sshAuthentication?.identityAgent
  const base = {
    ...rest,
    hostname: first('hostname') ?? config.hostname,
    port: Number(first('port') ?? config.port),
    user: first('user') ?? config.user,
    ...(proxyJump && { proxyJump }),
    ...(hostKeyAlias && { hostKeyAlias }),
  }
  const files: string[] = []
  let problem = proxyJump ? undefined : proxyProblem(first('proxycommand'))
  for (const value of settings.get('identityfile') ?? []) {
    // Expanded against `base`, not `config`, so that `%h`, `%p` and `%r` stand for what ssh has
    // settled on.
    const place = expandIdentityFile(value, base, user)
    if ('filePath' in place) files.push(place.filePath)
    else problem ??= `IdentityFile has the token ${place.unsupportedToken}, which Marnu doesn't know`
  }
  // ssh also lists its default identities where none is configured, so its output alone can't tell
  // the two apart. The count from the earlier record decides whether `identityFile` is set and
  // whether absent files are tolerated.
  const hasOwnFiles = (sshAuthentication?.configuredIdentityFiles.length ?? 0) > 0
  const identitiesOnly = first('identitiesonly') === 'yes'
  const cache: FingerprintCache = new Map()
  const set =
    !problem && identitiesOnly && config.authMethod === 'agent'
      ? await resolveCompleteFingerprintSet(files, !hasOwnFiles, cache)
      : undefined
  const unsupportedReason = problem ?? (set && 'unsupportedReason' in set ? set.unsupportedReason : undefined)
  const [identityFile] = files
  return {
    ...base,
    ...(hasOwnFiles && identityFile && { identityFile }),
    sshAuthentication: {
      ...(sshAuthentication?.marker && { marker: sshAuthentication.marker }),
      ...(identityAgent && { identityAgent }),
      identitiesOnly,
      configuredIdentityFiles: files,
      ...(set && 'fingerprints' in set && { allowedAgentFingerprints: set.fingerprints }),
      ...(unsupportedReason && { unsupportedReason }),
    },
  }
}
