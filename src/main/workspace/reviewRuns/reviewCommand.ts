/** What the user wants to have reviewed above all, when the text is the command for it; else null. */
export function readReviewCommand(text: string): { readonly focus: string } | null {
  const found = /^\/review(?:\s+([\s\S]*))?$/.exec(text.trim())
  return found && { focus: found[1] ?? '' }
}
