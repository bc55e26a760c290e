/*
 * Runs `ssh-keygen` under a name that neither half of another pair uses, then reads the public
 * half back. The result is returned only once both files are there and the public line gives a
 * fingerprint; otherwise the call rejects.
 */
import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { GeneratedSshKey } from '@marnu/maker-shared/remoteHosts/hosts'
import { safeFileName } from '../../foundation/safeFileName'
import type { askProgram } from '../../foundation/shortPrograms'
import { fingerprintPublicKey } from './publicKeyLine'
import { askWithPassphrase } from './withPassphrase'

const LIMIT_MS = 30_000

/**
 * Only a missing field gets its default: an empty comment stays empty, and an empty passphrase
 * means a key without one.
 */
export interface NewKeyWish {
  readonly name?: string | undefined
  readonly comment?: string | undefined
  readonly passphrase?: string | undefined
}

/** Makes an Ed25519 key pair under a name that is free. */
export async function generateNewKey(
  folder: string,
  { name = '', comment = `marnu@${os.hostname()}`, passphrase = '' }: NewKeyWish,
  { ask, env }: { readonly ask: typeof askProgram.call; readonly env: Readonly<Record<string, string | undefined>> },
): Promise<GeneratedSshKey> {
  // The mode applies to a folder made here; one that exists keeps its own.
  await fs.mkdir(folder, { recursive: true, mode: 0o700 })
  // Leading dots and a final `.pub` go, and spaces become hyphens. If nothing is left, the name is
  // "marnu".
  const privateKeyPath = freePath(
    folder,
    safeFileName(name)
      .replace(/^\.+|\.pub$/g, '')
      .replaceAll(' ', '-') || 'marnu',
  )
  const pubkeyPath = `${privateKeyPath}.pub`
  const program = {
    file: 'ssh-keygen',
    args: ['-t', 'ed25519', '-f', privateKeyPath, '-C', comment, '-q'],
    ...{ env, timeoutMs: LIMIT_MS },
  }
  // Without a passphrase, `-N` with an empty value keeps `ssh-keygen` from asking for one.
  const { failure, stderr } = passphrase
    ? await askWithPassphrase(ask, passphrase, program)
    : await ask({ ...program, args: [...program.args, '-N', ''] })
  if (failure) throw new Error(stderr.trim() || failure.text)
  const pubkeyContent = (await fs.readFile(pubkeyPath, 'utf8')).trim()
  await fs.access(privateKeyPath)
  const fingerprintSha256 = fingerprintPublicKey(pubkeyContent)
  if (!fingerprintSha256) throw new Error('ssh-keygen has written no public key')
  return { privateKeyPath, pubkeyPath, pubkeyContent, fingerprintSha256 }
}

function freePath(folder: string, base: string): string {
  for (let number = 1; ; number++) {
    const candidate = path.join(folder, number === 1 ? base : `${base}-${number}`)
    // A lone `marnu.pub` is enough to move on to `marnu-2`.
    if (!existsSync(candidate) && !existsSync(`${candidate}.pub`)) return candidate
  }
}
