/** All places of a text, and the one that the reader is at. `::highlight()` in `FindBar.module.css` paints them. */
export function paintMarks(ranges: readonly Range[], current: Range | undefined): void {
  CSS.highlights.set('found-text', new Highlight(...ranges.filter((range) => range !== current)))
  CSS.highlights.set('found-text-current', new Highlight(...(current ? [current] : [])))
}

export function clearMarks(): void {
  CSS.highlights.delete('found-text')
  CSS.highlights.delete('found-text-current')
}
