import type { ConversionItem, ConversionNote } from '@marnu/maker-shared/channels'
import type { TextKey } from '@marnu/maker-shared/texts'

export type Direction = ConversionItem['direction']

/** A text for the user, told in their language by the host. */
export interface Detail {
  readonly key: Extract<TextKey, `customizations.conversion.details.${string}`>
  readonly values?: Readonly<Record<string, string | number>>
}

/** A file as it will be. */
export interface PlannedFile {
  readonly path: string
  readonly content: string | Uint8Array
  /** What it holds now; null when there must be none. */
  readonly before: string | null
  /** What of the content is shown: what it adds, without secrets. */
  readonly shown: string | null
  readonly isExecutable?: boolean
}

/** What would come of a conversion. Without files there is nothing to write, and the outcome says why. */
export interface Conversion {
  readonly files: readonly PlannedFile[]
  readonly notes: readonly ConversionNote[]
  readonly outcome: { readonly status: 'success' | 'skipped' | 'failed'; readonly detail?: Detail }
}

/** An item with what would come of it, as the thread that reads the project hands it to the host. */
export interface PlannedItem
  extends Pick<ConversionItem, 'id' | 'kind' | 'direction' | 'label' | 'source' | 'target' | 'subItems'> {
  readonly conversion: Conversion
}

export const skipped = (
  detail: Detail['key'],
  notes: readonly ConversionNote[] = [],
  values: NonNullable<Detail['values']> = {},
): Conversion => ({ files: [], notes, outcome: { status: 'skipped', detail: { key: detail, values } } })

/** What is wrong with a file stands in the first line; the rest shows the place. */
export const failed = (detail: Detail['key'], message: string): Conversion => ({
  files: [],
  notes: [],
  outcome: { status: 'failed', detail: { key: detail, values: { message: message.split('\n')[0] ?? '' } } },
})
