import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import type { PlanWriteResult } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

/** Where the plan stands the user has seen before. What is there is replaced as a whole. */
export async function writePlanFile(plan: unknown, log: Pick<Logger, 'warn'>): Promise<PlanWriteResult> {
  const { planFilePath, content } = isRecord(plan) ? plan : {}
  if (typeof planFilePath !== 'string' || !planFilePath) return refuse('Missing planFilePath')
  if (typeof content !== 'string') return refuse('Invalid content')
  if (!path.isAbsolute(planFilePath)) return refuse('planFilePath must be absolute')
  const file = path.normalize(planFilePath)
  if (!/\.md$/i.test(file)) return refuse('Only .md files are writable here')
  try {
    const present = await fs.lstat(file).catch(() => undefined) // Most are new.
    // A link would say another place than the one that the user has seen.
    if (present && !present.isFile()) return refuse(`${file} is a link or no file`)
    await replaceFileDurably(file, content)
    await fs.chmod(file, present ? present.mode & 0o777 : 0o644)
    return { success: true }
  } catch (error) {
    const message = errorText(error)
    log.warn('write-plan-file failed', { message })
    return refuse(message)
  }
}

const refuse = (error: string): PlanWriteResult => ({ success: false, error })
