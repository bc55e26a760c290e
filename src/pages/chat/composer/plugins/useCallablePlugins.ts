import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { GhostComposerEntry } from '@marnu/maker-shared/ghosts/views'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../../host'

const NONE: readonly GhostComposerEntry[] = []
/** By folder. */
const known = new BoundedMap<string, readonly GhostComposerEntry[]>(20)

/**
 * The plug-ins that a message can call in a folder, as long as somebody wants to know. Those from the last time until the
 * host has answered.
 */
export function useCallablePlugins(workingDir: string, isWanted: boolean): readonly GhostComposerEntry[] {
  const [found, setFound] = useState<{ readonly workingDir: string; readonly plugins: readonly GhostComposerEntry[] }>()
  useEffect(() => {
    if (!isWanted) return
    let isCurrent = true
    const ask = () =>
      hostBridge.ghosts.composerEntries(workingDir || undefined).then(
        (entries) => {
          const plugins = entries.filter(isCallable)
          known.set(workingDir, plugins)
          if (isCurrent) setFound({ workingDir, plugins })
        },
        // The user can say in words what should be used.
        () => undefined,
      )
    void ask()
    const stop = hostBridge.ghosts.onChanged(() => void ask())
    return () => {
      isCurrent = false
      stop()
    }
  }, [workingDir, isWanted])
  if (!isWanted) return NONE
  return found?.workingDir === workingDir ? found.plugins : (known.get(workingDir) ?? NONE)
}

/** Others only show something to the user. */
const isCallable = ({ isEnabled, hasSkill, manifest: { command, tools } }: GhostComposerEntry) =>
  isEnabled && (hasSkill || command !== undefined || tools !== undefined)
