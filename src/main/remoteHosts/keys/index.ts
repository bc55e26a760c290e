/*
 * Ties the SSH folder in the user's home to the SSH agent. Listing asks the agent first and then
 * marks each pair on disk by comparing fingerprints. Making a key and adding one run OpenSSH
 * programs through the same `ask` and environment, so both talk to the agent that `env` names.
 */
import os from 'node:os'
import path from 'node:path'
import type { GeneratedSshKey, LocalSshKey, SshAgentFailure } from '@marnu/maker-shared/remoteHosts/hosts'
import type { askProgram } from '../../foundation/shortPrograms'
import { classifyAgentFailure } from './agentFailure'
import { listLocalSshKeys } from './localKeys'
import { generateNewKey, type NewKeyWish } from './newKey'
import { fingerprintPublicKey } from './publicKeyLine'
import { askWithPassphrase } from './withPassphrase'

const LIMIT_MS = 10_000

/** The key pairs of this computer's user, and the SSH agent. */
export interface LocalKeys {
  list(): Promise<readonly LocalSshKey[]>
  generate(wish: NewKeyWish): Promise<GeneratedSshKey>
  /** Null once the agent holds the key. */
  addToAgent(privateKeyPath: string, passphrase: string): Promise<SshAgentFailure | null>
}

interface LocalKeyOptions {
  readonly env: Readonly<Record<string, string | undefined>>
  readonly ask: typeof askProgram.call
}

export function createLocalKeys({ env, ask }: LocalKeyOptions): LocalKeys {
  // The home folder is looked up once, when the object is made.
  const folder = path.join(os.homedir(), '.ssh')

  /** None where there is no agent. */
  async function agentFingerprints(): Promise<ReadonlySet<string>> {
    const { stdout } = await ask({ file: 'ssh-add', args: ['-L'], env, timeoutMs: LIMIT_MS })
    // Lines that are no public key give no fingerprint and drop out, such as the empty one after
    // the last line break.
    return new Set(stdout.split('\n').flatMap((line) => fingerprintPublicKey(line) ?? []))
  }
  return {
    list: async () => listLocalSshKeys(folder, await agentFingerprints()),
    generate: async (wish) => generateNewKey(folder, wish, { ask, env }),
    async addToAgent(privateKeyPath, passphrase) {
      // The key's path is an argument, but the passphrase goes separately through
      // `askWithPassphrase`.
      const program = { file: 'ssh-add', args: [privateKeyPath], env, timeoutMs: LIMIT_MS }
      const answer = await askWithPassphrase(ask, passphrase, program)
      return answer.failure ? classifyAgentFailure(answer) : null
    },
  }
}
