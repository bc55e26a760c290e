/*
 * Stores the place of the small window as two ratios in voice-overlay.json, with null where it
 * stands by itself. A value that isn't a record with a usable place is normalized to null, so a
 * damaged entry leads back to the default place.
 */
import path from 'node:path'
import { isRecord } from '@marnu/maker-shared/records'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'
import type { OverlayOptions } from './overlay'
import type { SavedPlace } from './placement'

/** Where the user has put the small window, on this computer. */
export function createOverlayPlace(userDataDir: string, log: Logger): OverlayOptions['place'] {
  const file = createOverrideSettingsFile<{ readonly place: SavedPlace | null }>({
    filePath: () => path.join(userDataDir, 'voice-overlay.json'),
    defaults: { place: null },
    normalize: (value) => ({ place: isRecord(value) ? normalizeSavedOverlayPosition(value.place) : null }),
    log,
    label: 'place of the small window',
  })
  return {
    read: () => file.read().place,
    write: (place) => file.write('place', place),
  }
}

/**
 * Half a place counts as none: a ratioX of 0.5 beside a ratioY of 1.2 gives null.
 */
function normalizeSavedOverlayPosition(value: unknown): SavedPlace | null {
  const { ratioX, ratioY } = isRecord(value) ? value : {}
  return isRatio(ratioX) && isRatio(ratioY) ? { ratioX, ratioY } : null
}

const isRatio = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 1
