import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { CommandPlace, SlashCommand } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { useEffect, useState } from 'react'
import { bridgeOf, sessionPlaces } from '../../../host'
import type { ComposerDocument } from '../../../stores/composerDrafts'

const NONE: readonly SlashCommand[] = []
const SEND_WAIT_MS = 3_000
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
  const key = place && beginsWithSlash(document) ? keyOf(place, draftId) : ''
  const [found, setFound] = useState({ key, commands: known.get(key) ?? NONE })
  useEffect(() => {
    if (!key) return
    let isCurrent = true
    ask(key, draftId).then(
      (commands) => {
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

const keyOf = (place: CommandPlace, draftId: string) =>
  JSON.stringify({ place, deviceId: sessionPlaces.deviceOf(draftId) })

async function ask(key: string, draftId: string): Promise<readonly SlashCommand[]> {
  const { place }: { readonly place: CommandPlace } = JSON.parse(key)
  const commands = await bridgeOf(draftId).maker.listSlashCommands(place)
  known.set(key, commands)
  return commands
}

/** The same for a message that is sent before the host has answered. It waits a moment for that. */
export async function findSlashCommands(place: CommandPlace, draftId: string): Promise<readonly SlashCommand[]> {
  const key = keyOf(place, draftId)
  const late = new Promise<typeof NONE>((resolve) => setTimeout(resolve, SEND_WAIT_MS, NONE))
  return known.get(key) ?? Promise.race([ask(key, draftId).catch(() => NONE), late])
}

export function beginsWithSlash(document: ComposerDocument | undefined): boolean {
  const paragraph = document?.content[0]
  const first = isRecord(paragraph) && Array.isArray(paragraph.content) ? paragraph.content[0] : undefined
  return isRecord(first) && typeof first.text === 'string' && first.text.startsWith('/')
}
