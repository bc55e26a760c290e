/*
 * Describes the jobs for building and reading documents and what reading gives back. All of it is
 * plain data, so it can be posted between threads. The kind tells the jobs apart and narrows their
 * type in a switch. A reading job carries a window, and its result carries the totals too, so a
 * caller can tell whether there is more to ask for.
 */
import type { DocsThemeName } from './documentThemes'

// What the thread is asked to build or to read. Its libraries are large, and documents take long.

export interface WordJob {
  readonly kind: 'docx'
  readonly title: string
  readonly subtitle?: string | undefined
  /**
   * The cover shows the current day when this is left out.
   */
  readonly date?: string | undefined
  readonly markdown: string
  readonly theme: DocsThemeName
}

export interface SlideColumn {
  readonly title: string
  readonly bullets?: readonly string[] | undefined
  readonly body?: string | undefined
}

export interface SlideMetric {
  readonly value: string | number
  readonly label: string
  readonly detail?: string | undefined
}

export interface Slide {
  readonly title: string
  readonly subtitle?: string | undefined
  readonly body?: string | undefined
  readonly notes?: string | undefined
  readonly bullets?: readonly string[] | undefined
  readonly columns?: readonly SlideColumn[] | undefined
  readonly metrics?: readonly SlideMetric[] | undefined
}

export interface SlidesJob {
  readonly kind: 'pptx'
  readonly title: string
  readonly slides: readonly Slide[]
  readonly theme: DocsThemeName
}

export type CellValue = string | number | boolean | null
/**
 * A formula without a known result leaves it out, as null is not allowed there.
 */
export type Cell = CellValue | { readonly formula: string; readonly result?: Exclude<CellValue, null> | undefined }

export interface Sheet {
  readonly name: string
  readonly header: readonly Cell[]
  readonly rows: readonly (readonly Cell[])[]
}

export interface WorkbookJob {
  readonly kind: 'xlsx'
  readonly sheets: readonly Sheet[]
  readonly theme: DocsThemeName
}

/** Rows and columns count from 1. */
export interface TableWindow {
  readonly startRow: number
  readonly maxRows: number
  readonly startColumn: number
  readonly maxColumns: number
}

export interface ReadWorkbookJob extends TableWindow {
  readonly kind: 'read-xlsx'
  readonly data: Uint8Array
  /** A name, or a number from 1. */
  readonly sheet?: string | number | undefined
}

export interface ReadTextTableJob extends TableWindow {
  readonly kind: 'read-text'
  readonly data: Uint8Array
  /**
   * It must stay a single character, because splitRows compares one character at a time.
   */
  readonly delimiter: ',' | '\t'
}

export interface TablePart {
  readonly rows: readonly (readonly CellValue[])[]
  readonly totalRows: number
  /**
   * As wide as the widest row in a text table, also when that row lies outside the window.
   */
  readonly totalColumns: number
  readonly startColumn: number
  /**
   * Counts from 1 and is included. It is startColumn - 1 when the window lies right of all
   * columns.
   */
  readonly endColumn: number
  /** Of a workbook. */
  readonly sheet?: string
  readonly sheets?: readonly string[]
}

/**
 * A new kind needs a case wherever jobs are performed. The switches there have no default, so
 * strict type checking reports a missing one.
 */
export type BuildJob = WordJob | SlidesJob | WorkbookJob
export type ReadJob = ReadWorkbookJob | ReadTextTableJob
