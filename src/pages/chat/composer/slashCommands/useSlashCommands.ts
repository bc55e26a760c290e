import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { CommandPlace, SlashCommand } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { useEffect, useState } from 'react'
import { bridgeOf, sessionPlaces } from '../../../host'
import type { ComposerDocument } from '../../../stores/composerDrafts'

const NONE: readonly SlashCommand[] = []
/** By place. */
const known = new BoundedMap<string, readonly SlashCommand[]>(20)

/**
 * What a message there can begin with, once it begins with a slash. Those from the last time until the host has looked
 * again.
 */
export function useSlashCommands(
  place: CommandPlace | undefined,
  document: ComposerDocument | undefined,
  /** The session, or the draft of one that is yet to begin. */
  draftId: string,
): readonly SlashCommand[] {
  const deviceId = sessionPlaces.deviceOf(draftId)
  const key = place && beginsWithSlash(document) ? JSON.stringify({ place, deviceId }) : ''
  const [found, setFound] = useState({ key, commands: known.get(key) ?? NONE })
  useEffect(() => {
    if (!key) return
    let isCurrent = true
    const { place }: { readonly place: CommandPlace } = JSON.parse(key)
    bridgeOf(draftId)
      .maker.listSlashCommands(place)
      .then(
        (commands) => {
          known.set(key, commands)
          if (isCurrent) setFound({ key, commands })
        },
        // A command can be typed in full all the same.
        () => undefined,
      )
    return () => {
      isCurrent = false
    }
  }, [key, draftId])
  return found.key === key ? found.commands : (known.get(key) ?? NONE)
}

export function beginsWithSlash(document: ComposerDocument | undefined): boolean {
  const paragraph = document?.content[0]
  const first = isRecord(paragraph) && Array.isArray(paragraph.content) ? paragraph.content[0] : undefined
  return isRecord(first) && typeof first.text === 'string' && first.text.startsWith('/')
}
