import os from 'node:os'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import type { ShortProgram } from '../../foundation/shortPrograms'
import { askProgram } from '../../foundation/shortPrograms'
import type { SshHostConfig } from '../types'
import { fingerprintOf } from './identities'

const LOOK_LIMIT_MS = 5000

/** The public key of a host. */
export interface HostKey {
  readonly type: string
  readonly bytes: Buffer
}

export interface KnownHostKeys {
  readonly keys: readonly HostKey[]
  readonly revoked: readonly HostKey[]
}

/** The keys by which hosts are known again. */
export interface HostKeys {
  find(name: string): Promise<KnownHostKeys>
  /** From now on this key counts for the host, and no other one. `isStillWanted` is asked right before. */
  trust(name: string, key: HostKey, isStillWanted?: () => boolean): boolean
}

/** As OpenSSH calls a host in its own list. */
export function hostKeyName({ hostKeyAlias, hostname, port }: SshHostConfig): string {
  if (hostKeyAlias) return hostKeyAlias
  return port === 22 ? hostname : `[${hostname}]:${port}`
}

export const sameKey = (one: HostKey, other: HostKey) => one.bytes.equals(other.bytes)
export const fingerprintOfHost = ({ bytes }: HostKey): string => fingerprintOf(bytes)

/** The type stands at the beginning of the key itself, behind its length. */
export function readHostKey(bytes: Buffer): HostKey {
  const length = bytes.length >= 4 ? bytes.readUInt32BE(0) : 0
  return { type: bytes.subarray(4, 4 + Math.min(length, 64)).toString('latin1'), bytes }
}

/**
 * What was decided here lies in a file of ours, in the form of OpenSSH's own; where that says nothing of a host, the user's
 * lists count.
 */
export function createHostKeys(
  ownFile: string,
  {
    usersFiles = [path.join(os.homedir(), '.ssh', 'known_hosts'), '/etc/ssh/ssh_known_hosts'],
    ask = askProgram.call,
  }: {
    readonly usersFiles?: readonly string[]
    readonly ask?: (program: ShortProgram) => ReturnType<typeof askProgram.call>
  } = {},
): HostKeys {
  const readOwn = () => (readAtomicFileSync(ownFile) ?? '').split('\n').filter(Boolean)
  const isOf = (name: string) => (line: string) => line.startsWith(`${name} `)

  return {
    async find(name) {
      const own = readKnownHosts(readOwn().filter(isOf(name)))
      if (own.keys.length) return own
      const found = await Promise.all(
        usersFiles.map(async (file) => {
          // It also finds the names that are written as hashes.
          const args = ['-F', name, '-f', file]
          const { stdout } = await ask({ file: 'ssh-keygen', args, timeoutMs: LOOK_LIMIT_MS })
          return readKnownHosts(stdout.split('\n'))
        }),
      )
      return { keys: found.flatMap(({ keys }) => keys), revoked: found.flatMap(({ revoked }) => revoked) }
    },
    trust(name, { type, bytes }, isStillWanted = () => true) {
      if (/\s/.test(name)) throw new Error('the name of the host is no name')
      if (!isStillWanted()) return false
      const others = readOwn().filter((line) => !isOf(name)(line))
      const lines = [...others, `${name} ${type} ${bytes.toString('base64')}`]
      atomicWriteFileSync(ownFile, `${lines.join('\n')}\n`)
      return true
    },
  }
}

function readKnownHosts(lines: readonly string[]): KnownHostKeys {
  const keys: HostKey[] = []
  const revoked: HostKey[] = []
  for (const line of lines) {
    const words = line.trim().split(/\s+/)
    const mark = words[0]?.startsWith('@') ? words.shift() : undefined
    const [name = '#', type, text] = words
    // A certificate's authority vouches for keys of another kind, which aren't spoken here.
    if (name.startsWith('#') || !type || !text || mark === '@cert-authority') continue
    const key = { type, bytes: Buffer.from(text, 'base64') }
    if (mark === '@revoked') revoked.push(key)
    else keys.push(key)
  }
  return { keys, revoked }
}
