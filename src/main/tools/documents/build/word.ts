/*
 * Builds a Word document from Markdown, with a cover section in front. The Markdown is parsed to a
 * tree, whose blocks become paragraphs and tables and whose inline nodes become runs of text.
 * Ordered lists are noted in a shared context on the way, and the numbering of the document is
 * made from that, so the blocks have to be finished first. The theme gives the colours throughout.
 */
import {
  AlignmentType,
  BorderStyle,
  convertInchesToTwip,
  Document,
  ExternalHyperlink,
  Footer,
  HeadingLevel,
  type INumberingOptions,
  type IParagraphOptions,
  type IStylesOptions,
  LevelFormat,
  Packer,
  Paragraph,
  type ParagraphChild,
  SectionType,
  ShadingType,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx'
import type { BlockContent, List, PhrasingContent, RootContent, Table as TableNode } from 'mdast'
import remarkCjkFriendly from 'remark-cjk-friendly'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { DOCS_THEMES, type DocsTheme } from './documentThemes'
import type { WordJob } from './types'

/**
 * One row for each heading depth, from 1 to 6. Sizes are in half points and distances in
 * twentieths of a point: 32 is 16 pt, and 360 is 18 pt.
 */
const HEADINGS = [
  [32, 'title', 360, 160],
  [26, 'accent', 280, 120],
  [24, 'title', 240, 100],
  [22, 'body', 200, 80],
  [22, 'muted', 180, 80],
  [20, 'muted', 160, 80],
] as const satisfies readonly (readonly [size: number, colour: keyof DocsTheme, before: number, after: number])[]

const LEVELS = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
]

/**
 * Levels count from 0, so lists nested deeper than four stay at the indent of the fourth.
 */
const MAX_LIST_LEVEL = 3
const MONOSPACE = 'Consolas'

/**
 * One for each document. listParagraphs adds to orderedLists, and numberingOf reads it at the end.
 */
interface Context {
  readonly theme: DocsTheme
  readonly orderedLists: { readonly reference: string; readonly level: number; readonly start: number }[]
}

/** A Word document with a cover, from Markdown. */
export async function buildWord({ title, subtitle, date, markdown, theme: name }: WordJob): Promise<Uint8Array> {
  const theme = DOCS_THEMES[name]
  const context: Context = { theme, orderedLists: [] }
  // Only the parser runs, so the plugins serve as extensions of the syntax: tables, strikethrough
  // and task lists, and emphasis right beside Chinese, Japanese or Korean letters.
  const { children } = unified().use(remarkParse).use(remarkGfm).use(remarkCjkFriendly).parse(markdown)
  // Has to come before numberingOf is called below. A list that is not yet noted then would refer
  // to a numbering the document does not have.
  const blocks = children.flatMap((block) => toBlocks(block, context))
  const document = new Document({
    title,
    creator: 'Marnu',
    background: { color: theme.background },
    styles: docxDocumentStyles(theme),
    numbering: numberingOf(context),
    sections: [
      docxCoverSection(theme, { title, subtitle, date }),
      { properties: { type: SectionType.NEXT_PAGE }, children: blocks.length ? blocks : [new Paragraph('')] },
    ],
  })
  return new Uint8Array(await Packer.toBuffer(document))
}

/**
 * The ids Heading1 to Heading6 are what the values of HeadingLevel refer to, so they can't be
 * renamed alone. keepNext holds a heading on the same page as the paragraph after it.
 */
export function docxDocumentStyles(theme: DocsTheme): IStylesOptions {
  return {
    default: {
      document: {
        run: { font: 'Calibri', size: 22, color: theme.body },
        paragraph: { spacing: { after: 160, line: 276 } },
      },
      title: {
        run: { font: 'Calibri', size: 56, bold: true, color: theme.title },
        paragraph: { spacing: { after: 240 } },
      },
    },
    paragraphStyles: HEADINGS.map(([size, colour, before, after], index) => ({
      id: `Heading${index + 1}`,
      name: `Heading ${index + 1}`,
      basedOn: 'Normal',
      next: 'Normal',
      quickFormat: true,
      run: { size, bold: true, color: theme[colour] },
      paragraph: { spacing: { before, after }, outlineLevel: index, keepNext: true },
    })),
  }
}

interface Cover {
  readonly title: string
  readonly subtitle?: string | undefined
  readonly date?: string | undefined
}

function docxCoverSection(theme: DocsTheme, { title, subtitle = '', date }: Cover) {
  // The Swedish locale writes year, month and day in digits with hyphens, and in local time.
  const shown = date ?? new Date().toLocaleDateString('sv-SE')
  const footer = new Paragraph({ children: [new TextRun({ text: shown, color: theme.muted, size: 18 })] })
  const shading = { type: ShadingType.SOLID, color: theme.accent, fill: theme.accent }
  // Borders are measured in eighths of a point, so 16 is a line of 2 pt.
  const rule = { style: BorderStyle.SINGLE, size: 16, space: 8, color: theme.accent }
  // Distances are in twentieths of a point: 1440 is an inch, and the empty paragraph with 3600
  // before it pushes the title down by two and a half.
  return {
    properties: { page: { margin: { top: 1440, right: 1440, bottom: 1080, left: 1440 } } },
    footers: { default: new Footer({ children: [footer] }) },
    children: [
      new Paragraph({
        shading,
        spacing: { after: 0, line: 240 },
        children: [new TextRun({ text: ' ', size: 16, color: theme.accent })],
      }),
      new Paragraph({ spacing: { before: 3600, after: 0 } }),
      new Paragraph({
        border: { bottom: rule },
        spacing: { after: 280 },
        children: [new TextRun({ text: subtitle.trim() || ' ', color: theme.muted, size: 20 })],
      }),
      new Paragraph({
        heading: HeadingLevel.TITLE,
        spacing: { before: 200, after: 200 },
        children: [new TextRun({ text: title, color: theme.title })],
      }),
    ],
  }
}

type Block = Paragraph | Table

/**
 * The options come from an enclosing quote and are spread first, so what a block sets itself wins.
 */
function toBlocks(node: RootContent, context: Context, options: IParagraphOptions = {}): Block[] {
  const { theme } = context
  switch (node.type) {
    case 'heading':
      return [new Paragraph({ ...options, heading: LEVELS[node.depth - 1], children: toRuns(node.children, theme) })]
    case 'paragraph':
      return [new Paragraph({ ...options, children: toRuns(node.children, theme) })]
    case 'list':
      return listParagraphs(node, 0, context)
    case 'table':
      // Two tables in a row would become one.
      return [tableBlock(node, theme), new Paragraph({ spacing: { after: 80 } })]
    case 'blockquote': {
      const border = { left: { style: BorderStyle.SINGLE, size: 18, space: 10, color: theme.line } }
      // The quote has no element of its own here. Each paragraph inside carries the line at the
      // left and the indent.
      return node.children.flatMap((child) => toBlocks(child, context, { ...options, border, indent: { left: 280 } }))
    }
    case 'code': {
      const shading = { type: ShadingType.CLEAR, fill: theme.surface }
      const lines = node.value.split('\n')
      // A run does not break at a line feed, so every line after the first starts with a break.
      // All stay in one paragraph, and the shading is one area.
      const runs = lines.map(
        (text, index) => new TextRun({ text, font: MONOSPACE, size: 18, ...(index > 0 && { break: 1 }) }),
      )
      return [new Paragraph({ ...options, shading, children: runs })]
    }
    case 'thematicBreak':
      return [
        new Paragraph({ ...options, border: { bottom: { style: BorderStyle.SINGLE, size: 6, color: theme.line } } }),
      ]
    case 'html':
      // Raw HTML is not interpreted but shown as it was written.
      return node.value.trim() ? [new Paragraph({ ...options, children: [new TextRun(node.value)] })] : []
    default:
      return []
  }
}

function listParagraphs(list: List, depth: number, context: Context): Block[] {
  const level = Math.min(depth, MAX_LIST_LEVEL)
  // Each ordered list gets a reference of its own. With a shared one, a second list would go on
  // counting where the first has stopped. The number is taken before the push, so the first is
  // ordered-1, and bullet lists use none up.
  const reference = `ordered-${context.orderedLists.length + 1}`
  if (list.ordered) context.orderedLists.push({ reference, level, start: list.start ?? 1 })
  const mark: IParagraphOptions = {
    ...(list.ordered ? { numbering: { reference, level, instance: 0 } } : { bullet: { level } }),
    spacing: { after: 60 },
  }
  return list.children.flatMap(({ children, checked }) => {
    const [first, ...rest] = children
    // Null or undefined means that the item is no task, while false is an open one.
    const box = checked == null ? [] : [new TextRun(checked ? '☑ ' : '☐ ')]
    // Only a leading paragraph can stand beside the mark. An item that begins with a code block,
    // say, gets a marked paragraph without text, and the code follows below it.
    const isText = first?.type === 'paragraph'
    const runs = isText ? toRuns(first.children, context.theme) : []
    const others = isText ? rest : children
    return [
      new Paragraph({ ...mark, children: [...box, ...runs] }),
      ...others.flatMap((block: BlockContent | RootContent) =>
        block.type === 'list' ? listParagraphs(block, depth + 1, context) : toBlocks(block, context),
      ),
    ]
  })
}

/**
 * Placeholders in Word count from 1, so level 0 is written as %1. At level 1 the text starts at
 * 0.5 * 2 = 1 inch, and its number hangs 0.25 to the left of that.
 */
function numberingOf({ orderedLists }: Context): INumberingOptions {
  return {
    config: orderedLists.map(({ reference, level, start }) => ({
      reference,
      levels: [
        {
          level,
          start,
          format: LevelFormat.DECIMAL,
          text: `%${level + 1}.`,
          alignment: AlignmentType.START,
          style: {
            paragraph: {
              indent: { left: convertInchesToTwip(0.5 * (level + 1)), hanging: convertInchesToTwip(0.25) },
            },
          },
        },
      ],
    })),
  }
}

const ALIGNMENTS = { left: AlignmentType.LEFT, center: AlignmentType.CENTER, right: AlignmentType.RIGHT } as const

function tableBlock({ children: rows, align = [] }: TableNode, theme: DocsTheme): Table {
  // Widths are measured on the bare text, without marks such as asterisks or the addresses of
  // links.
  const widths = columnWidths(rows.map((row) => row.children.map((cell) => displayWidth(textOf(cell.children)))))
  const border = { style: BorderStyle.SINGLE, size: 4, color: theme.line }
  return new Table({
    width: { size: 100, type: WidthType.PERCENTAGE },
    borders: {
      top: border,
      bottom: border,
      left: border,
      right: border,
      insideHorizontal: border,
      insideVertical: border,
    },
    rows: rows.map((row, rowIndex) => {
      const isHeader = rowIndex === 0
      // Row 0 has the accent, row 1 no fill, row 2 the zebra colour, and so on in turn.
      const fill = isHeader ? theme.accent : rowIndex % 2 === 0 ? theme.zebra : undefined
      // Word repeats a row marked as tableHeader on each page that the table reaches.
      return new TableRow({
        tableHeader: isHeader,
        children: row.children.map((cell, column) => {
          const alignment = ALIGNMENTS[align?.[column] ?? 'left']
          const runs = toRuns(cell.children, theme, isHeader ? { bold: true, color: theme.accentOn } : {})
          return new TableCell({
            width: { size: widths[column] ?? 0, type: WidthType.PERCENTAGE },
            margins: { top: 60, bottom: 60, left: 100, right: 100 },
            ...(fill && { shading: { type: ShadingType.CLEAR, fill } }),
            children: [new Paragraph({ alignment, spacing: { after: 0 }, children: runs })],
          })
        }),
      })
    }),
  })
}

/** In percent. The widest cell counts, but no column takes all and none is too narrow to read. */
function columnWidths(rows: readonly (readonly number[])[]): readonly number[] {
  // Cells of 4, 30 and 90 are first held between 6 and 60, which gives 6, 30 and 60, or 96 in all.
  // As shares of 100 these are 6, 31 and 63. The limits apply before the scaling, so a final share
  // may exceed 60, and rounding may miss 100 by a little.
  const columns = Math.max(...rows.map((row) => row.length))
  const widest = Array.from({ length: columns }, (_, column) =>
    Math.min(60, Math.max(6, ...rows.map((row) => row[column] ?? 0))),
  )
  const all = widest.reduce((sum, width) => sum + width, 0)
  return widest.map((width) => Math.round((100 * width) / all))
}

/** Letters of East Asian scripts are twice as wide. */
const displayWidth = (text: string) =>
  [...text].reduce((width, letter) => width + (/[\u1100-\u115f\u2e80-\uffdc]/.test(letter) ? 2 : 1), 0)

/**
 * Goes down into bold text, links and the like. Nodes with neither a value nor children, such as
 * images and breaks, add nothing.
 */
const textOf = (nodes: readonly PhrasingContent[]): string =>
  nodes.map((node) => ('value' in node ? node.value : 'children' in node ? textOf(node.children) : '')).join('')

interface Look {
  readonly bold?: boolean
  readonly italics?: boolean
  readonly strike?: boolean
  readonly color?: string
}

/**
 * The look grows on the way down: emphasis inside strong text gets both. Each level makes a new
 * object, so siblings do not affect each other.
 */
function toRuns(nodes: readonly PhrasingContent[], theme: DocsTheme, look: Look = {}): ParagraphChild[] {
  return nodes.flatMap((node): ParagraphChild[] => {
    switch (node.type) {
      case 'text':
        // A line break inside a Markdown paragraph is only a space. A wanted one arrives as a node
        // of type break.
        return [new TextRun({ ...look, text: node.value.replace(/\n/g, ' ') })]
      case 'strong':
        return toRuns(node.children, theme, { ...look, bold: true })
      case 'emphasis':
        return toRuns(node.children, theme, { ...look, italics: true })
      case 'delete':
        return toRuns(node.children, theme, { ...look, strike: true })
      case 'inlineCode':
        return [
          new TextRun({
            ...look,
            text: node.value,
            font: MONOSPACE,
            shading: { type: ShadingType.CLEAR, fill: theme.surface },
          }),
        ]
      case 'break':
        return [new TextRun({ break: 1 })]
      case 'link': {
        const children = toRuns(node.children, theme, { ...look, color: theme.accent })
        // Other targets, such as '#part' or a relative path, keep their text and colour but can't
        // be clicked.
        return /^(?:https?|mailto):/i.test(node.url) ? [new ExternalHyperlink({ link: node.url, children })] : children
      }
      case 'image':
        // Pictures are not loaded. Their description stands in brackets instead, and without one
        // nothing is shown.
        return node.alt ? [new TextRun({ ...look, text: `[${node.alt}]` })] : []
      case 'html':
        // The one tag with an effect, also as <br/> or <BR />. Others appear as text.
        return /^<br\s*\/?>$/i.test(node.value)
          ? [new TextRun({ break: 1 })]
          : [new TextRun({ ...look, text: node.value })]
      default:
        // Links by reference, for example, keep their words this way, while a footnote mark has no
        // children and is dropped.
        return 'children' in node ? toRuns(node.children, theme, look) : []
    }
  })
}
