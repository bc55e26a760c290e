/*
 * Joins the reports of a page script into one union, told apart by `type`, and types the callback
 * that takes them one by one. Menus, choices and captures carry shared shapes, so checking `type`
 * is enough to reach the right payload.
 */
import type { PageCapture, PageChoice, PageMenu } from '@marnu/maker-shared/webBrowserView'

/** What the script in a foreign page tells. Places are those of its frame. */
export type PageWord =
  | { readonly type: 'cursor'; readonly cursor: string; readonly title: string }
  | { readonly type: 'press'; readonly x: number; readonly y: number }
  | ({ readonly type: 'menu' } & PageMenu)
  | ({ readonly type: 'choice' } & PageChoice)
  | { readonly type: 'capture'; readonly capture: PageCapture }
  | { readonly type: 'copied'; readonly text: string; readonly html: string }
  | { readonly type: 'title'; readonly title: string }
  | { readonly type: 'icon'; readonly icon: string }
  | { readonly type: 'sound'; readonly isAudible: boolean }

export type TellWord = (word: PageWord) => void
