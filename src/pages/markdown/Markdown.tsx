/*
 * Splits a text into blocks, gives each block the link definitions of the whole text, parses it to
 * a hast tree and renders that through one of two component maps: one for finished blocks, one for
 * the last block while the text still grows. The maps hand code, formulas, diagrams, links and
 * pictures to components of their own. The blocks of the previous render are kept in a ref for the
 * next split, and Block is memoized, so a block whose source and growing state stay equal is not
 * parsed again.
 */
import { parseSessionHref } from '@marnu/maker-shared/references/hrefs'
import type { Element, ElementContent, Root } from 'hast'
import { type Components, toJsxRuntime } from 'hast-util-to-jsx-runtime'
import { memo, type ReactNode, useDeferredValue, useRef } from 'react'
import { Fragment, jsx, jsxs } from 'react/jsx-runtime'
import { ContentBoundary, PlainWords } from '../common/ContentBoundary'
import { MediaPlayer } from '../common/pictures/MediaPlayer'
import { mediaKindOf } from '../common/pictures/mediaKinds'
import { useText } from '../texts'
import { classNames } from '../ui/classNames'
import { CodeBlock } from './CodeBlock'
import { Diagram } from './Diagram'
import { InlineCode, LocalLink } from './FileReference'
import { Formula } from './Formula'
import { useMarkdownPlace } from './MarkdownContext'
import styles from './markdown.module.css'
import { classifyLinkTarget, parseLinkLocation } from './markdownLinks'
import { leadsInside, pictureAt, resolveMarkdownImageSrc } from './markdownPictures'
import { InsideLink, Picture } from './Picture'
import { parseGrowingMarkdown, parseMarkdown, partsToReadAhead, readAhead } from './parseMarkdown'
import { SessionLink } from './SessionLink'
import { linkDefinitions, type MarkdownBlock, splitBlocks, withDefinitions } from './splitBlocks'
import { WebLink } from './WebLink'

interface MarkdownProps {
  readonly text: string
  /** The text still grows at its end. */
  readonly isStreaming?: boolean
}

/** Markdown as the reader sees it. While it grows, only its last blocks are read again. */
export const Markdown = memo(function Markdown({ text: latest, isStreaming = false }: MarkdownProps) {
  const text = useInPieces(latest)
  const previous = useRef<readonly MarkdownBlock[]>([])
  // Written during render and not in an effect, so that the very next render can already start
  // from these blocks.
  const blocks = splitBlocks(text, previous.current)
  previous.current = blocks
  // Blocks are parsed one by one, so a reference would not find a definition standing in another
  // block. That is why they are collected from the whole text.
  const definitions = linkDefinitions(text)
  return (
    <div className={classNames(styles.markdown, isChinese(text) && styles.han)} data-selectable>
      {text.length > LONG && blocks.length === 1 && <PartsAhead text={text} />}
      {blocks.map(({ start, source }, index) => (
        <ContentBoundary
          key={start}
          name="a part of a text"
          content={source}
          fallback={() => <PlainWords text={source} />}
        >
          <Block source={withDefinitions(source, definitions)} isGrowing={isStreaming && index === blocks.length - 1} />
        </ContentBoundary>
      ))}
    </div>
  )
})

/** Footnotes hold a text together in one block. The page can answer between its parts, but not within a block. */
function PartsAhead({ text }: { readonly text: string }) {
  // Each part is a component of its own, so React can pause between two of them in a deferred
  // render. They stand before the blocks in the tree and so are rendered first.
  return partsToReadAhead(text).map((part) => <PartAhead key={part} part={part} />)
}

/**
 * The call during render is its whole work. With the part as key and only prop, a part already
 * read is skipped while the text grows behind it.
 */
const PartAhead = memo(function PartAhead({ part }: { readonly part: string }) {
  readAhead(part)
  return null
})

/**
 * Counted in UTF-16 units and compared strictly, so a text of exactly 20,000 is not long. Beyond
 * it a text is drawn in pieces, a single block is read ahead, and words get no elements of their
 * own.
 */
const LONG = 20_000

/** A long text is drawn between the other work of the page, which would stand still for it. Its beginning comes at once. */
function useInPieces(text: string): string {
  // For a text of 50,000 the first render gets the first 20,000, and a deferred one the rest;
  // after that, a change shows the earlier text until the new one is ready. The hook runs for
  // short texts too, since hooks may not be conditional.
  const drawn = useDeferredValue(text, text.slice(0, LONG))
  return text.length > LONG ? drawn : text
}

/** Han characters without the letters of Japanese or Korean. */
function isChinese(text: string): boolean {
  // Two Han characters in a row are needed, and a single kana or Hangul syllable in this beginning
  // rules it out.
  const start = text.slice(0, 2000)
  return /[\u4e00-\u9fff]{2}/.test(start) && !/[\u3040-\u30ff\uac00-\ud7af]/.test(start)
}

interface BlockProps {
  readonly source: string
  readonly isGrowing: boolean
}

const Block = memo(function Block({ source, isGrowing }: BlockProps): ReactNode {
  // When the growth ends, the same block is parsed once more by parseMarkdown, without word
  // elements. passNode is needed because the components for pre and code read the hast node, not
  // their rendered children.
  return toJsxRuntime(isGrowing ? withWords(parseGrowingMarkdown(source), source.length) : parseMarkdown(source), {
    Fragment,
    jsx,
    jsxs,
    components: isGrowing ? growingComponents : components,
    ignoreInvalidStyle: true,
    passNode: true,
  })
})

type WithNode = { readonly node?: Element; readonly children?: ReactNode }

const componentsFor = (isGrowing: boolean): Partial<Components> => ({
  a: Link as Components['a'],
  img: ({ src, alt }) => <NamedPicture src={String(src ?? '')} alt={alt ?? ''} isPending={isGrowing} />,
  pre: ({ node }: WithNode) => <Preformatted node={node} isGrowing={isGrowing} />,
  code: ({ node }: WithNode) => {
    const text = textOf(node)
    // Only code outside a pre arrives here, as Preformatted never renders its children. Display
    // formulas are therefore handled there.
    if (hasClass(node, 'language-math')) return <Formula source={text} isDisplay={false} />
    return <InlineCode text={text} isGrowing={isGrowing} />
  },
  table: ({ children }) => (
    // Its words say at which side the first column stands.
    <div className={styles.tableFrame} dir="auto">
      <table>{children}</table>
    </div>
  ),
  input: ({ checked }) => <TaskBox isDone={checked === true} />,
})

/**
 * Both maps are made once. A map built in each render would hold new component functions, and
 * React would mount everything below them anew, losing its state.
 */
const components = componentsFor(false)
const growingComponents = componentsFor(true)

function TaskBox({ isDone }: { readonly isDone: boolean }) {
  const t = useText()
  const label = t(isDone ? 'chat.plan.completed' : 'chat.plan.pending')
  return <input type="checkbox" aria-label={label} checked={isDone} disabled readOnly />
}

function Preformatted({ node, isGrowing }: { readonly node: Element | undefined; readonly isGrowing: boolean }) {
  const code = node?.children.find((child): child is Element => child.type === 'element')
  // Takes off one line end only: "a\n\n" becomes "a\n", so blank lines that belong to the code
  // stay.
  const text = textOf(code).replace(/\n$/, '')
  if (hasClass(code, 'math-display')) return <Formula source={text} isDisplay />
  // A class "language-ts" gives "ts"; code without such a class goes on with an empty language.
  const language = classesOf(code)
    .find((name) => name.startsWith('language-'))
    ?.slice('language-'.length)
  if (language === 'mermaid') return <Diagram code={text} isGrowing={isGrowing} />
  return <CodeBlock code={text} language={language ?? ''} isGrowing={isGrowing} />
}

function Link({
  href = '',
  children,
  id,
}: {
  readonly href?: string
  readonly children?: ReactNode
  readonly id?: string
}) {
  const { workingDir } = useMarkdownPlace()
  if (href.startsWith('#')) {
    return (
      <a
        href={href}
        id={id}
        onClick={(event) => {
          // The page's own address says what it shows; a note is only scrolled to.
          event.preventDefault()
          // An id may hold characters that mean something in a selector, hence the escape. The
          // search stays in the nearest data-selectable element, so an equal id in another text is
          // not hit.
          const target = `#${CSS.escape(href.slice(1))}`
          event.currentTarget.closest('[data-selectable]')?.querySelector(target)?.scrollIntoView({ block: 'center' })
        }}
      >
        {children}
      </a>
    )
  }
  // Only the scheme is lowered, as the rest of an address may depend on its case. The result
  // serves the session check; the branches below use href as written.
  const address = href.replace(/^[\w-]+:/, (scheme) => scheme.toLowerCase())
  if (parseSessionHref(address)) {
    return (
      <SessionLink href={address}>
        <InsideLink value={true}>{children}</InsideLink>
      </SessionLink>
    )
  }
  if (/^(https?:\/\/|mailto:)/i.test(href)) {
    return (
      <WebLink address={href} title={href}>
        <InsideLink value={true}>{children}</InsideLink>
      </WebLink>
    )
  }
  const location = parseLinkLocation(href)
  // What may not be opened as a local file is shown as its words alone, without a link.
  if (workingDir === null || classifyLinkTarget(location.href) === 'external') return children
  return (
    <LocalLink location={location} workingDir={workingDir}>
      <InsideLink value={true}>{children}</InsideLink>
    </LocalLink>
  )
}

interface NamedPictureProps {
  readonly src: string
  readonly alt: string
  readonly isPending: boolean
}

function NamedPicture({ src, alt, isPending }: NamedPictureProps) {
  const { sessionId, workingDir } = useMarkdownPlace()
  const address = resolveMarkdownImageSrc(src, workingDir)
  if (address && leadsInside(address)) return <Link href={address}>{alt || address}</Link>
  const picture = address && pictureAt(address, alt, sessionId)
  // A player comes only after the growth has ended and never for an http(s) source, which is left
  // to Picture and its loading states.
  const kind =
    picture && !isPending && !/^https?:/i.test(picture.src) ? mediaKindOf(picture.path ?? picture.src) : undefined
  if (picture && kind) return <MediaPlayer key={picture.src} kind={kind} {...picture} />
  // The key drops the loading state of the earlier address when src changes. Without an address
  // the alt text stands here, or else the raw src.
  return picture ? <Picture key={picture.src} picture={picture} isPending={isPending} /> : alt || src
}

/** Puts each word of a growing block into an element of its own, so that new ones can fade in. */
function withWords(tree: Root, length: number): Root {
  // The length is that of the block's source; a long block would need too many elements.
  if (length > LONG) return tree
  return { ...tree, children: tree.children.map((child) => (child.type === 'element' ? splitWords(child) : child)) }
}

function splitWords(element: Element): Element {
  // These stay whole with everything in them; in an svg, for one, an HTML span has no place.
  if (['pre', 'code', 'a', 'svg'].includes(element.tagName)) return element
  const children = element.children.flatMap((child): readonly ElementContent[] => {
    if (child.type === 'element') return [splitWords(child)]
    // Blank text stays bare, since it also stands between table rows, where a span is not allowed.
    if (child.type !== 'text' || !child.value.trim()) return [child]
    return words(child.value).map((value) => ({
      type: 'element',
      tagName: 'span',
      properties: { className: [styles.streamWord ?? ''] },
      children: [{ type: 'text', value }],
    }))
  })
  return { ...element, children: [...children] }
}

/** Words with the blanks behind them; Chinese and Japanese text in short pieces. */
function words(text: string): readonly string[] {
  // "Hello big world" gives "Hello ", "big " and "world"; six Han characters give pieces of four
  // and two. Joined, the pieces are the text again. An empty text matches nothing and comes back
  // as one piece.
  return (
    text.match(
      /\s*(?:[\u3040-\u30ff\u3400-\u9fff\uff00-\uffef]{1,4}|[^\s\u3040-\u30ff\u3400-\u9fff\uff00-\uffef]+)\s*|\s+/g,
    ) ?? [text]
  )
}

function textOf(node: Element | undefined): string {
  // Collects the text at any depth in document order; comments and other nodes count as empty.
  const read = (child: ElementContent): string =>
    child.type === 'text' ? child.value : child.type === 'element' ? child.children.map(read).join('') : ''
  return node ? read(node) : ''
}

function classesOf(node: Element | undefined): readonly string[] {
  const names = node?.properties.className
  return Array.isArray(names) ? names.map(String) : []
}

function hasClass(node: Element | undefined, name: string): boolean {
  return classesOf(node).includes(name)
}
