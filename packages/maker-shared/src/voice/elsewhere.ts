/** The draft of what is said into other programs. */
export const ELSEWHERE_DRAFT = 'elsewhere'

/**
 * Whether the shortcut reaches the app while another program is in front. "own": only in the app's own windows, since this
 * desktop keeps programs from each other. "taken": another program has it. "off": there is none.
 */
export type ShortcutReach = 'everywhere' | 'own' | 'taken' | 'off'

/** What became of words for another program. Those that it hasn't taken wait in the clipboard. */
export type ElsewhereResult = 'taken' | 'ignored' | 'gone'

/** What the host tells the small window. */
export type OverlayCommand = { readonly type: 'start' | 'submit' | 'cancel' }
