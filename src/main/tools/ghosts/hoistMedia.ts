/*
 * Picks the media fields out of a plug-in's result and works out which addresses the conversation
 * shows. hoistMediaFields takes a field only if its value has the right shape, and listShownMedia
 * reads what was lifted, so a field that was dropped is not shown either.
 */
import { isRecord } from '@marnu/maker-shared/records'
import { MAX_SHOWN_MEDIA } from './limits'

// What a conversation shows of a result stands at the top of the answer, where its readers look.

export const MEDIA_HOIST_KEYS = ['tovra_image_urls', 'tovra_video_urls', 'tovra_media_produced'] as const
const SINGLE_KEYS = ['tovra_image_url', 'tovra_video_url'] as const
const AUDIO_TRACKS_KEY = 'tovra_audio_tracks'
const TRACK_TEXTS = ['tovra_audio_url', 'cover_url', 'kind', 'title', 'tags', 'lyrics', 'suno_id'] as const
const CARD_FLAGS = ['tovra_audio_in_card', 'tovra_images_in_card'] as const
const CARD_IDS = ['tovra_card_id', 'tovra_anchor_card_id'] as const
const RENDERS = '_tovra_render_image'

export function hoistMediaFields(result: unknown): Readonly<Record<string, unknown>> {
  if (!isRecord(result)) return {}
  // A key with a wrong value is left out altogether: one number among the addresses of
  // tovra_image_urls drops the whole list.
  const pick = (keys: readonly string[], isRight: (value: unknown) => boolean) =>
    Object.fromEntries(keys.flatMap((key) => (isRight(result[key]) ? [[key, result[key]]] : [])))
  const tracks = Array.isArray(result[AUDIO_TRACKS_KEY]) ? result[AUDIO_TRACKS_KEY].flatMap(readTrack) : []
  return {
    ...pick(MEDIA_HOIST_KEYS, (value) => Array.isArray(value) && value.every((url) => typeof url === 'string')),
    ...(result.tovra_media_inline !== true && pick(SINGLE_KEYS, (value) => typeof value === 'string')),
    ...pick([RENDERS], (value) => value === false),
    ...(tracks.length > 0 && { [AUDIO_TRACKS_KEY]: tracks }),
    ...pick(CARD_FLAGS, (value) => value === true),
    ...pick(CARD_IDS, (value) => typeof value === 'string' && value !== ''),
  }
}

/** What the conversation shows by itself: the rest stands in the plug-in's card, or in the agent's own words. */
export function listShownMedia(lifted: Readonly<Record<string, unknown>>): readonly string[] {
  // flatMap opens a list and takes a single address as it is, so both forms end in one row.
  const named = (keys: readonly string[]) => keys.flatMap((key) => lifted[key] ?? [])
  const isPictureShown = lifted[RENDERS] !== false && lifted.tovra_images_in_card !== true
  const tracks = lifted.tovra_audio_in_card === true ? [] : named([AUDIO_TRACKS_KEY])
  const all = [
    ...(isPictureShown ? named(['tovra_image_url', 'tovra_image_urls']) : []),
    ...named(['tovra_video_url', 'tovra_video_urls']),
    ...tracks.map((track) => isRecord(track) && track.tovra_audio_url),
  ]
  // Doubles go before the cut, so 14 addresses with 3 repeats give 11. Pictures come first and
  // sound last, so sound is the first to fall out at 12.
  return [...new Set(all.filter((address) => typeof address === 'string'))].slice(0, MAX_SHOWN_MEDIA)
}

function readTrack(track: unknown): readonly object[] {
  // A track without an address to play is dropped, while a wrong text or duration costs only that
  // field.
  if (!isRecord(track) || typeof track.tovra_audio_url !== 'string' || !track.tovra_audio_url) return []
  const texts = TRACK_TEXTS.filter((key) => typeof track[key] === 'string').map((key) => [key, track[key]])
  const seconds = track.duration_seconds
  return [{ ...Object.fromEntries(texts), ...(Number.isFinite(seconds) && { duration_seconds: seconds }) }]
}
