/*
 * Decides whether a folder may become a project. The first check judges the path alone; the second
 * asks the disk, follows links and hands the real path to the first, so an accepted folder comes
 * back resolved. A refusal is returned as a value, but a folder that isn't there makes the second
 * check reject with the error of stat.
 */
import { realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'

export type Refusal = { readonly ok: false; readonly errorCode: string; readonly message: string }
export type CheckedDirectory = { readonly ok: true; readonly workingDir: string } | Refusal

/** Whether a path can be that of a project, without a look at the disk. */
export function validateLocalProjectDirectory(directory: string, platform = process.platform): CheckedDirectory {
  if (!path.isAbsolute(directory) || directory.includes('\0')) {
    return refuse('INVALID_ARGS', 'working_dir must be an absolute local directory path.')
  }
  if (platform !== 'win32' && directory.includes('\\')) {
    return refuse('INVALID_ARGS', 'Marnu project paths cannot contain literal backslashes on this platform.')
  }
  // Resolved first, so that no ".." is left when the worktree check looks at it.
  const workingDir = path.resolve(directory)
  return managedWorktreePlace(workingDir)
    ? refuse('INVALID_ARGS', 'Managed task worktrees cannot be registered as separate projects.')
    : { ok: true, workingDir }
}

/** The folder must be there, and lie outside those that the app makes for dialogues, links included. */
export async function validateExistingLocalProjectDirectory(
  directory: string,
  dialogueRoot: string,
): Promise<CheckedDirectory> {
  const inDialogues = refuse('INVALID_ARGS', 'Managed dialogue workspaces cannot be registered as projects.')
  if (isWithin(dialogueRoot, directory)) return inDialogues
  if (!(await stat(directory)).isDirectory()) return refuse('NOT_A_DIRECTORY', 'working_dir is not a directory.')
  // Both sides are resolved, as a link on either one would hide that the folder lies within the
  // other. A dialogue root that can't be resolved counts as written.
  const [real, realRoot] = await Promise.all([realpath(directory), realpath(dialogueRoot).catch(() => dialogueRoot)])
  return isWithin(realRoot, real) ? inDialogues : validateLocalProjectDirectory(real)
}

export const refuse = (errorCode: string, message: string): Refusal => ({ ok: false, errorCode, message })
