/*
 * Renders a formula into the given element; one with faulty syntax shows in the error colour
 * instead of throwing.
 */
import katex from 'katex'
import 'katex/dist/katex.css'

export function typeset(source: string, element: HTMLElement, displayMode: boolean): void {
  katex.render(source, element, {
    displayMode,
    throwOnError: false,
    errorColor: 'var(--text-danger)',
    strict: 'ignore',
    trust: false,
    maxExpand: 500,
    maxSize: 30,
  })
}
