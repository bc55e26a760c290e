import type { CreateWorktreeAnswer, DetectedFolder } from '@marnu/maker-shared/channels'
import { useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { ownerPreference } from '../../stores/ownerPreference'
import { describeFailure, useText } from '../../texts'
import { useStore } from '../../ui/useStore'

const log = createPageLogger('renderer/new-session')

interface WorktreePreference {
  readonly isWanted: boolean
  /** By repository: the branch at which the last worktree began. */
  readonly sources: Readonly<Record<string, string>>
}

const preference = ownerPreference('newSessionWorktree', (stored): WorktreePreference => {
  const { isWanted, sources } = (stored ?? {}) as Partial<Record<keyof WorktreePreference, unknown>>
  const entries = typeof sources === 'object' && sources ? Object.entries(sources) : []
  return {
    isWanted: isWanted === true,
    sources: Object.fromEntries(entries.filter(([, branch]) => typeof branch === 'string')),
  }
})

/** What a repository offers a new worktree. */
interface Offer {
  readonly folder: string
  readonly repository: string
  readonly branches: readonly string[]
  readonly current: string
  readonly suggestedName: string
}

export interface FreshWorktree {
  /** Undefined where no worktree can begin. */
  readonly offer: Offer | undefined
  readonly isWanted: boolean
  setWanted(isWanted: boolean): void
  readonly name: string
  setName(name: string): void
  readonly source: string
  setSource(branch: string): void
  /** While one is being made: how much of its files is written, null until that is known. */
  readonly progress: { readonly percent: number | null } | undefined
  /** Makes the worktree if the user wants one; answers where the session works, or why there is none. */
  make(sessionId: string, folder: string): Promise<{ readonly workingDir: string } | { readonly problem: string }>
  cancel(): void
  /** The session could not be made after all. */
  giveUp(sessionId: string): void
}

/** The worktree that the next session may get, for the folder that is chosen. */
export function useFreshWorktree(folder: string | undefined): FreshWorktree {
  const t = useText()
  const { isWanted, sources } = useStore(preference())
  const [known, setOffer] = useState<Offer>()
  const [name, setName] = useState('')
  const [making, setMaking] = useState<{ readonly sessionId: string; readonly percent: number | null }>()
  const finding = useRef<{ readonly folder: string; readonly offer: Promise<Offer | undefined> }>(undefined)
  const offer = known?.folder === folder ? known : undefined
  const source = sourceOf(offer, sources)

  useEffect(() => {
    setName('')
    if (!folder) return
    const search = { folder, offer: afterStart().then(() => findOffer(folder)) }
    finding.current = search
    void search.offer.then((found) => finding.current === search && setOffer(found))
  }, [folder])

  const makingId = making?.sessionId
  useEffect(() => {
    if (!makingId) return
    return hostBridge.worktrees.onCreateProgress(({ sessionId, percent }) => {
      if (sessionId === makingId) setMaking({ sessionId, percent })
    })
  }, [makingId])

  const giveUp = (sessionId: string) => {
    hostBridge.worktrees.discardPrecreated({ sessionId }).catch((failure: unknown) => {
      log.warn('a worktree without a session stays until the next start', failure)
    })
  }
  return {
    offer,
    isWanted,
    setWanted: (next) => preference().set({ isWanted: next, sources }),
    name,
    setName,
    source,
    setSource: (branch) => offer && preference().set({ isWanted, sources: { ...sources, [offer.repository]: branch } }),
    progress: making,
    async make(sessionId, workingDir) {
      const found = isWanted && workingDir ? await (offer ?? finding.current?.offer) : undefined
      if (found?.folder !== workingDir) return { workingDir }
      const sourceBranch = sourceOf(found, sources)
      setMaking({ sessionId, percent: null })
      try {
        const request = { sessionId, baseRepo: workingDir, name: name.trim() || found.suggestedName, sourceBranch }
        const answer = await hostBridge.worktrees.create(request)
        if (!answer.ok) return { problem: problemOf(t, answer.error, sourceBranch) }
        setName('')
        void findOffer(workingDir).then((next) => setOffer((shown) => (shown?.folder === workingDir ? next : shown)))
        return { workingDir: answer.meta.workingDir }
      } catch (failure) {
        return { problem: describeFailure(failure) }
      } finally {
        setMaking(undefined)
      }
    },
    cancel: () => makingId && giveUp(makingId),
    giveUp,
  }
}

/** The first view of the app appears before anybody asks git. */
const afterStart = () => {
  start ??= new Promise((resolve) => setTimeout(resolve, 1000))
  return start
}
let start: Promise<void> | undefined

async function findOffer(folder: string): Promise<Offer | undefined> {
  const { worktrees } = hostBridge
  try {
    const { isGitRepo, hasCommits, repoRoot }: DetectedFolder = await worktrees.detectCwd(folder)
    if (!isGitRepo || !hasCommits || !repoRoot) return undefined
    const [{ branches, current }, { name }] = await Promise.all([
      worktrees.listBranches(folder),
      worktrees.suggestName(folder),
    ])
    return { folder, repository: repoRoot, branches, current: current ?? 'HEAD', suggestedName: name }
  } catch (failure) {
    // Who wants a worktree hears why there is none once it is made. The agent must not begin in the main folder instead.
    log.warn('what a new worktree can begin with is not known', failure)
    return { folder, repository: folder, branches: [], current: 'HEAD', suggestedName: 'worktree' }
  }
}

function sourceOf(offer: Offer | undefined, sources: WorktreePreference['sources']): string {
  const last = offer && sources[offer.repository]
  return last && offer.branches.includes(last) ? last : (offer?.current ?? 'HEAD')
}

type Failure = Extract<CreateWorktreeAnswer, { ok: false }>['error']

function problemOf(t: ReturnType<typeof useText>, { kind, message }: Failure, branch: string): string {
  switch (kind) {
    case 'cancelled':
      return t('newSession.worktree.cancelled')
    case 'no-commits':
      return t('newSession.worktree.noCommits')
    case 'unknown-branch':
      return t('newSession.worktree.unknownBranch', { branch })
    case 'invalid-name':
      return t('newSession.worktree.invalidName')
    case 'namespace-taken':
      return t('newSession.worktree.namespaceTaken')
    default:
      return t('newSession.worktree.failed', { message })
  }
}
