import type { AgentStartOptions } from '../../engine/types'
import type { ReviewPermission } from '../types'
import type { FolderTrust } from './folderTrust'

/** The reviewer, told where the agent works: the rules look at files, and there are none of a host here. */
export const reviewFor = (
  { remoteHostId }: Pick<AgentStartOptions, 'remoteHostId'>,
  review: ReviewPermission,
): ReviewPermission => (remoteHostId ? (request, call) => review(request, { ...call, isOnHost: true }) : review)

/** What the user has said of folders on a host. One of the same path on this computer is another one. */
export function trustOnHost(trust: FolderTrust, hostId: string): Pick<FolderTrust, FolderAnswers> {
  const named = (folder: string) => `${hostId}:${folder}`
  return {
    judge: (folder, programs, others = []) => trust.judge(named(folder), programs, others.map(named)),
    allow: (folder, programs) => trust.allow(named(folder), programs),
    refuse: (folder, programs) => trust.refuse(named(folder), programs),
    leaveOut: (folder, programs) => trust.leaveOut(named(folder), programs),
    noteOwn: (folder, programs) => trust.noteOwn(named(folder), programs),
  }
}

type FolderAnswers = 'judge' | 'allow' | 'refuse' | 'leaveOut' | 'noteOwn'
