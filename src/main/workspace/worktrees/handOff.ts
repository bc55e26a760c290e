import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import type { HandOffAnswer } from '@marnu/maker-shared/channels'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import { errorText } from '../../foundation/errorCode'
import type { WorktreeManager } from './manager'
import { detectCwd, findBaseRepo, resolveCommit } from './repositories'

/**
 * Makes a worktree in which another session goes on from where this folder stands. Agents read in these words why there is
 * none.
 */
export async function prepareHandOff(manager: WorktreeManager, typed: string): Promise<HandOffAnswer> {
  const refuse = (message: string) => ({ ok: false, message }) as const
  const asked = typed.trim()
  if (!asked) return refuse('working_dir 不能为空')
  if (!path.isAbsolute(asked)) return refuse(`working_dir 必须是绝对路径:${asked}`)
  const folder = await fs.realpath(asked).catch(() => undefined)
  if (!folder) return refuse(`working_dir 不存在或不可访问:${path.resolve(asked)}`)
  const found = await fs.stat(folder).catch(() => undefined)
  if (!found) return refuse(`working_dir 不存在或不可访问:${folder}`)
  if (!found.isDirectory()) return refuse(`working_dir 不是目录:${folder}`)

  const detected = await detectCwd(folder)
  const { gitInstalled, repoRoot, isInsideWorktree } = detected
  if (!gitInstalled) return refuse('git 未安装,无法创建 worktree')
  const place = await findBaseRepo(folder, detected)
  if (!repoRoot || !place) return refuse(`workingDir 不是 git 仓库,无法创建 worktree: ${folder}`)
  if (isInsideWorktree && !managedWorktreePlace(repoRoot)) {
    return refuse(`workingDir 位于一个未登记的 git worktree 内,无法定位 base repo: ${folder}`)
  }
  try {
    const sessionId = randomUUID()
    const name = await manager.suggestName(place.baseRepo)
    return { ok: true, sessionId, ...(await makeWorktreeFor(manager, folder, { sessionId, name })) }
  } catch (error) {
    return refuse(errorText(error))
  }
}

/** Makes a worktree for a session to come, which begins at the commit, or where this folder stands. */
export async function makeWorktreeFor(
  manager: WorktreeManager,
  folder: string,
  { sessionId, name, commit }: { readonly sessionId: string; readonly name: string; readonly commit?: string },
): Promise<{ readonly workingDir: string; readonly branch: string }> {
  const detected = await detectCwd(folder)
  const { gitInstalled, currentBranch } = detected
  const place = await findBaseRepo(folder, detected)
  if (!place) throw new Error(gitInstalled ? 'workingDir not a git repo' : 'git not installed')
  // Without a branch the commit counts, and it must be that of this folder.
  const sourceBranch = commit ?? currentBranch ?? (await resolveCommit(folder, 'HEAD')) ?? 'HEAD'
  const made = await manager.create({ sessionId, baseRepo: place.baseRepo, name, sourceBranch }, undefined)
  return { workingDir: await manager.folderIn(made, place.subfolder), branch: made.branch }
}
