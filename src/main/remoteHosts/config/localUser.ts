import os from 'node:os'
import path from 'node:path'

/** Whose configuration it is, and on which computer. */
export interface LocalUser {
  readonly home: string
  readonly name: string
  readonly id: number
  readonly hostName: string
  readonly env: Readonly<Record<string, string | undefined>>
}

export function readLocalUser(env: LocalUser['env']): LocalUser {
  return { home: os.homedir(), ...accountOf(env), hostName: os.hostname(), env }
}

/** An account without an entry in the system's list has no name there. */
function accountOf(env: LocalUser['env']): Pick<LocalUser, 'name' | 'id'> {
  try {
    const { username, uid } = os.userInfo()
    return { name: username, id: uid }
  } catch {
    return { name: env.USER ?? env.USERNAME ?? '', id: process.getuid?.() ?? -1 }
  }
}

export const sshFolderOf = ({ home }: Pick<LocalUser, 'home'>) => path.join(home, '.ssh')
