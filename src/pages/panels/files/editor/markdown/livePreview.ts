/*
 * Draws Markdown as formatted text inside a CodeMirror editor while the document itself stays
 * unchanged. Focus changes travel as an effect into a state field, and `touches` joins that field
 * with the selection to decide what shows its source. A view plugin dresses the visible lines from
 * the syntax tree, while a second state field finds blocks in the whole document and hands them to
 * the `draw` callback as widgets. The drawings are remembered by their DOM element, because that
 * element can outlive the widget object that made it.
 */
import { syntaxTree } from '@codemirror/language'
import {
  type EditorState,
  type Extension,
  type Range,
  RangeSetBuilder,
  StateEffect,
  StateField,
} from '@codemirror/state'
import {
  Decoration,
  type DecorationSet,
  EditorView,
  keymap,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from '@codemirror/view'
import {
  findPreviewBlocks,
  type ListMarker,
  listMarkerOf,
  markdownLineClass,
  type PreviewBlock,
} from './markdownBlocks'

/** A block that stands in an element of the editor. */
export interface DrawnBlock {
  /**
   * Called with a newer block of the same kind. BlockWidget passes this function on without its
   * object, so it can't rely on `this` being the drawn block.
   */
  update(block: PreviewBlock): void
  remove(): void
}
export type DrawBlock = (place: HTMLElement, block: PreviewBlock) => DrawnBlock

const drawnBlocks = new WeakMap<HTMLElement, { readonly kind: PreviewBlock['kind'] } & DrawnBlock>()

/** The Markdown stays the text that is edited, but looks like what it will be. The line with the caret shows its marks. */
export function livePreview(draw: DrawBlock): Extension {
  // `touches` reads hasFocus with `state.field`, which throws when the field is not part of the
  // state, so the three belong together.
  return [hasFocus, lineStyles, blockPreviews(draw)]
}

const focusChange = StateEffect.define<boolean>()

/** Without the focus there is no caret whose line wants to show its marks. */
const hasFocus = StateField.define<boolean>({
  create: () => false,
  // `??` lets a `false` from the effect through; with `||` a lost focus would leave the old `true`
  // standing.
  update: (value, { effects }) => effects.find((effect) => effect.is(focusChange))?.value ?? value,
  provide: () => EditorView.focusChangeEffect.of((_state, focusing) => focusChange.of(focusing)),
})

const SYMBOLS: Readonly<Record<ListMarker['kind'], string>> = { bullet: '•', ordered: '', checked: '☑', unchecked: '☐' }

class ListMarkerWidget extends WidgetType {
  readonly #marker: Pick<ListMarker, 'kind' | 'label'>

  constructor(marker: Pick<ListMarker, 'kind' | 'label'>) {
    super()
    this.#marker = marker
  }

  /**
   * dressLines makes new widgets on each run. Equal ones let the editor keep the element that is
   * already there.
   */
  override eq(other: ListMarkerWidget) {
    return other.#marker.kind === this.#marker.kind && other.#marker.label === this.#marker.label
  }

  override toDOM() {
    const { kind, label } = this.#marker
    const mark = document.createElement('span')
    mark.className = `cm-md-marker cm-md-marker-${kind}`
    mark.setAttribute('aria-hidden', 'true')
    mark.textContent = `${SYMBOLS[kind] || label} `
    return mark
  }
}

const lineStyles = ViewPlugin.fromClass(
  class {
    decorations: DecorationSet
    constructor(view: EditorView) {
      this.decorations = dressLines(view)
    }
    update({ view, docChanged, viewportChanged, selectionSet, focusChanged, startState, state }: ViewUpdate) {
      // The parser can go on in the background and deliver a new tree without any edit, so the
      // trees are compared by identity.
      const hasNewTree = syntaxTree(startState) !== syntaxTree(state)
      if (docChanged || viewportChanged || selectionSet || focusChanged || hasNewTree)
        this.decorations = dressLines(view)
    }
  },
  { decorations: ({ decorations }) => decorations },
)

/** What only says how the text beside it looks. */
const MARKS = new Set(['HeaderMark', 'EmphasisMark', 'StrikethroughMark', 'QuoteMark', 'CodeMark', 'LinkMark', 'URL'])
const hidden = Decoration.replace({})

function dressLines({ state, visibleRanges }: EditorView): DecorationSet {
  const decorations: Range<Decoration>[] = []
  for (const { from, to } of visibleRanges) {
    // `<=` also reaches an empty last line, where `from` equals `to`. The step to `line.to + 1`
    // passes the line break.
    for (let place = from; place <= to; ) {
      const line = state.doc.lineAt(place)
      place = line.to + 1
      // Code is settled first and skips the rest, so a `# comment` in a script is not dressed as a
      // heading. A code block of one line gets both end classes.
      const code = codeAround(state, line.from)
      if (code) {
        const ends = `${line.from <= code.from ? ' cm-md-code-first' : ''}${line.to >= code.to ? ' cm-md-code-last' : ''}`
        decorations.push(Decoration.line({ class: `cm-md-code-line${ends}` }).range(line.from))
        continue
      }
      const className = markdownLineClass(line.text)
      if (className) decorations.push(Decoration.line({ class: className }).range(line.from))
      // The line class is already set here, so a heading keeps it under the caret and only its
      // marks come back.
      if (touches(state, line.from, line.to)) continue
      const marker = listMarkerOf(line.text)
      if (marker) {
        const widget = new ListMarkerWidget(marker)
        // For `  - [x] buy` the marker runs from 2 to 8, so in a line that starts at 100 the
        // widget replaces 100 to 108 and the indentation stays.
        decorations.push(Decoration.replace({ widget }).range(line.from + marker.from, line.from + marker.to))
      }
      decorations.push(...hiddenMarks(state, line.from + (marker?.to ?? 0), line.to))
    }
  }
  // `true` has the ranges sorted, which a decoration set needs.
  return Decoration.set(decorations, true)
}

function hiddenMarks(state: EditorState, from: number, to: number): readonly Range<Decoration>[] {
  const marks: Range<Decoration>[] = []
  syntaxTree(state).iterate({
    from,
    to,
    enter({ name, from: start, to: end, node }) {
      // The tree walk also enters nodes that only overlap the range, such as one that began on an
      // earlier line; those are left alone.
      if (!MARKS.has(name) || start < from || end > to || start === end) return
      // A bare address, and what defines one, have nothing else to show.
      const isOfLink = name === 'LinkMark' || name === 'URL'
      // `[text](url)` shrinks to `text`. `[text][ref]` has no URL child and an image is no Link,
      // so both keep their marks.
      if (isOfLink && (node.parent?.name !== 'Link' || !node.parent.getChild('URL'))) return
      const isBeforeText = name === 'HeaderMark' || name === 'QuoteMark'
      // The blank goes with the mark: `## Title` hides 0 to 3, not 0 to 2, or the title would
      // start with a gap.
      const blank = isBeforeText && state.sliceDoc(end, end + 1) === ' ' ? 1 : 0
      marks.push(hidden.range(start, Math.min(end + blank, to)))
    },
  })
  return marks
}

function codeAround(state: EditorState, place: number): { readonly from: number; readonly to: number } | undefined {
  // Climbs from the innermost node to the right of `place`. The top node has no parent, which ends
  // the search.
  for (let node = syntaxTree(state).resolveInner(place, 1); node.parent; node = node.parent) {
    if (node.name === 'FencedCode' || node.name === 'CodeBlock') return node
  }
  return undefined
}

/**
 * Both ends count: for a line from 10 to 20, a caret at 10 or at 20 touches it.
 */
const touches = (state: EditorState, from: number, to: number) =>
  state.field(hasFocus) && state.selection.ranges.some((range) => range.from <= to && range.to >= from)

class BlockWidget extends WidgetType {
  readonly #block: PreviewBlock
  readonly #draw: DrawBlock

  constructor(block: PreviewBlock, draw: DrawBlock) {
    super()
    this.#block = block
    this.#draw = draw
  }

  /**
   * Offsets are left out, so an edit above a block keeps its drawing. No update is called then,
   * and the `from` and `to` that `draw` received may be out of date; ask the view for the
   * position, as the click below does.
   */
  override eq(other: BlockWidget) {
    return other.#block.source === this.#block.source
  }

  override toDOM(view: EditorView) {
    const { kind } = this.#block
    const place = document.createElement('div')
    place.className = `cm-md-preview cm-md-preview-${kind}`
    const drawn = this.#draw(place, this.#block)
    // It is drawn later, and the editor has to know how high it is then.
    const observer = new ResizeObserver(() => view.requestMeasure())
    observer.observe(place)
    drawnBlocks.set(place, {
      kind,
      update: drawn.update,
      remove() {
        observer.disconnect()
        drawn.remove()
      },
    })
    if (kind === 'table') return place
    // A click leads to the text behind it, except on what has a use for the click itself.
    place.addEventListener('mousedown', (event) => {
      if (event.button !== 0 || (event.target as Element).closest('button, a')) return
      // Keeps the browser from placing focus and selection itself. The block shows its text only
      // when the caret touches it and the editor has the focus, hence both calls.
      event.preventDefault()
      view.dispatch({ selection: { anchor: view.posAtDOM(place) } })
      view.focus()
    })
    return place
  }

  /** What is typed into a table changes its text, and the field that is typed into has to stay. */
  override updateDOM(place: HTMLElement) {
    const drawn = drawnBlocks.get(place)
    // An element of another kind was drawn differently; `false` makes the editor build a new one.
    if (drawn?.kind !== this.#block.kind) return false
    drawn.update(this.#block)
    return true
  }

  override destroy(place: HTMLElement) {
    // Looks up by element, since updateDOM may have taken it over from an earlier widget.
    drawnBlocks.get(place)?.remove()
  }

  /**
   * The editor leaves events inside the block to the drawing, so typing in a table cell is not
   * handled as typing in the document.
   */
  override ignoreEvent() {
    return true
  }
}

interface Previews {
  readonly blocks: readonly PreviewBlock[]
  readonly shown: DecorationSet
  /** The caret passes them in one step; they have one of their own. */
  readonly tables: DecorationSet
}

/** Tables are grids. Diagrams take the place of their text until the caret comes; pictures stand below theirs then. */
function blockPreviews(draw: DrawBlock): Extension {
  // This has to be a state field: CodeMirror doesn't accept block decorations from a view plugin's
  // computed set, as they change the vertical layout.
  const field = StateField.define<Previews>({
    create: (state) => withShown(state, findPreviewBlocks(state.doc)),
    update(value, { state, startState, docChanged, selection }) {
      const isFocusSame = startState.field(hasFocus) === state.field(hasFocus)
      if (!docChanged && !selection && isFocusSame) return value
      // A caret move keeps the blocks found before; an edit shifts offsets, so they are searched
      // again.
      return withShown(state, docChanged ? findPreviewBlocks(state.doc) : value.blocks)
    },
    provide: (field) => [
      EditorView.decorations.from(field, ({ shown }) => shown),
      EditorView.atomicRanges.of((view) => view.state.field(field).tables),
    ],
  })
  function withShown(state: EditorState, blocks: readonly PreviewBlock[]): Previews {
    const shown = new RangeSetBuilder<Decoration>()
    const tables = new RangeSetBuilder<Decoration>()
    // The builders need ascending positions, which findPreviewBlocks gives by going down the
    // lines.
    for (const block of blocks) {
      const { kind, from, to } = block
      const widget = new BlockWidget(block, draw)
      const inPlace = Decoration.replace({ widget, block: true })
      if (kind === 'table') tables.add(from, to, inPlace)
      // With the caret at 12, an image line from 10 to 30 keeps its text and gets the picture at
      // 30. A table is replaced even then.
      if (kind === 'table' || !touches(state, from, to)) shown.add(from, to, inPlace)
      else shown.add(to, to, Decoration.widget({ widget, block: true, side: 1 }))
    }
    return { blocks, shown: shown.finish(), tables: tables.finish() }
  }
  return [field, keymap.of([arrowInto(field, 'ArrowDown', 1), arrowInto(field, 'ArrowUp', -1)])]
}

/** The arrow keys lead from the line beside a table into its first or last cell. */
function arrowInto(field: StateField<Previews>, key: string, step: 1 | -1) {
  return {
    key,
    run(view: EditorView): boolean {
      const { state, contentDOM } = view
      const { main } = state.selection
      const number = state.doc.lineAt(main.head).number + step
      if (!main.empty || number < 1 || number > state.doc.lines) return false
      const line = state.doc.line(number)
      // Going down, the next line must be the table's first; going up, the previous line must be
      // its last.
      const table = state
        .field(field)
        .blocks.find(({ kind, from, to }) => kind === 'table' && (step > 0 ? from === line.from : to === line.to))
      const places = [...contentDOM.querySelectorAll<HTMLElement>('.cm-md-preview-table')]
      // Only tables that are drawn at the moment have an element. Without one, or without a
      // `data-row` cell in it, `run` returns false and the key goes to other bindings.
      const place = table && places.find((one) => view.posAtDOM(one) === table.from)
      const cells = place?.querySelectorAll<HTMLElement>('[data-row]')
      const cell = cells?.[step > 0 ? 0 : cells.length - 1]
      cell?.focus()
      return cell !== undefined
    },
  }
}
