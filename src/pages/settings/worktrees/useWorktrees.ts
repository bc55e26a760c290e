import type { WorktreeInOverview } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useRef, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'

/** While one is on its way to its archive. */
const LOOK_AGAIN_MS = 1500

/** The worktrees of the app, and how much room each takes, once that was measured. */
export function useWorktrees() {
  const [worktrees, setWorktrees] = useState<readonly WorktreeInOverview[]>()
  const [sizes, setSizes] = useState<Readonly<Record<string, number>>>({})
  const measured = useRef(new Set<string>())

  const load = useCallback(async () => {
    await tellFailure(async () => {
      setWorktrees(await hostBridge.worktreeRecycle.overview())
    })
  }, [])
  useEffect(() => void load(), [load])

  const isMoving = worktrees?.some(({ state }) => state === 'waiting' || state === 'retrying')
  useEffect(() => {
    if (!isMoving) return
    const timer = setInterval(() => void load(), LOOK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [isMoving, load])

  // One after the other: a large folder keeps the disk busy.
  useEffect(() => {
    let isCurrent = true
    const measure = async () => {
      for (const { id, state } of worktrees ?? []) {
        const key = `${id} ${state === 'saved'}`
        if (!isCurrent) return
        if (measured.current.has(key)) continue
        const size = await hostBridge.worktreeRecycle.size(id).catch(() => undefined) // it has gone meanwhile
        if (size === undefined) continue
        measured.current.add(key)
        setSizes((known) => ({ ...known, [id]: size }))
      }
    }
    void measure()
    return () => {
      isCurrent = false
    }
  }, [worktrees])

  return { worktrees, sizes, load }
}
