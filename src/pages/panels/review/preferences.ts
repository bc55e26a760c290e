/*
 * Holds the reading preferences under one key, checks what was stored, and offers one way to
 * change part of them.
 */
import { LocalPreference } from '../../stores/LocalPreference'
import type { ViewMode } from './model/diffRows'

interface ReviewPreferences {
  readonly viewMode: ViewMode
  readonly wrapsLines: boolean
  readonly ignoreWhitespace: boolean
  readonly showsTree: boolean
  /** Markdown files as their readers see them. */
  readonly showsDocuments: boolean
}

/** How the user likes to read changes, in every session. */
export const reviewPreferences = new LocalPreference<ReviewPreferences>('marnu.review', (stored) => {
  // Each field is checked by itself, so one bad value does not spoil the rest. Wrapping and the
  // tree stay on unless exactly false was stored; a stored "yes" for showsDocuments gives false.
  const kept = (stored ?? {}) as Partial<Record<keyof ReviewPreferences, unknown>>
  return {
    viewMode: kept.viewMode === 'split' ? 'split' : 'unified',
    wrapsLines: kept.wrapsLines !== false,
    ignoreWhitespace: kept.ignoreWhitespace === true,
    showsTree: kept.showsTree !== false,
    showsDocuments: kept.showsDocuments === true,
  }
})

/**
 * Fields that the change does not name keep their current value.
 */
export const changePreferences = (change: Partial<ReviewPreferences>): void =>
  reviewPreferences.set({ ...reviewPreferences.getSnapshot(), ...change })
