/** What was said and isn't text yet: ten minutes are 19 MB. */
export const MAX_WAITING_MS = 10 * 60_000
/** A line that takes longer to stand is tried anew. */
export const CONNECT_TIMEOUT_MS = 15_000
/** While others can listen, nobody waits longer than this for one that is slow to begin. */
export const HEDGE_DELAY_MS = 3_000
/** Nor longer than this for the text of a part that was spoken. */
export const GIVE_WAY_AFTER_MS = 8_000
export const MAX_MESSAGE_BYTES = 4 * 1024 * 1024
/** Nothing has come for so long: the line is dead, though nobody has said so. */
export const PING_MS = 4_000
/** Between two tries, which double up to the longest. */
export const FIRST_PAUSE_MS = 200
export const LONGEST_PAUSE_MS = 5_000
/** So many lines in a row that bring no word are no accident. */
export const MAX_FRUITLESS_LINES = 6
/** At the end of a run, how long a service may be silent about what it still owes. */
export const FLUSH_TIMEOUT_MS = 12_000
/** The same while there is no line at all. */
export const RECOVER_TIMEOUT_MS = 60_000
/** Nobody seems to have spoken in what is left, so a service may have nothing to say. */
export const FLUSH_SILENT_MS = 2_500
/** Of sound without a voice, so much is said again after a cut: the ear may have missed a word that has just begun. */
export const SILENCE_KEPT_CHUNKS = 100
/** Sound that has waited goes out ten times as fast as it was said: more at once would be refused. */
export const CATCH_UP = { soundMs: 1_000, everyMs: 100 }
/** A part of less sound can't be ended, and the last word wants some silence behind it. */
export const MIN_SILENCE_MS = 300
/** How long a pause ends a part, by how long the part is. At the end of the table it is ended in the middle of a word. */
export const PAUSES: readonly (readonly [partMs: number, pauseMs: number])[] = [
  [0, 1_000],
  [10_000, 400],
  [25_000, 160],
  [45_000, 0],
]
export const ASR_STALL_WARN_AFTER_VOICED_MS = 5_000
export const ASR_STALL_WARN_AFTER_WALL_MS = 8_000
/** Of what a service says of one part, which is some minutes of speech at most. */
export const MAX_PART_LENGTH = 20_000
export const MAX_CHUNK_BYTES = 64_000
/** Of the text on each side of the place where somebody speaks. */
export const MAX_PLACE_CHARS = 1_000
