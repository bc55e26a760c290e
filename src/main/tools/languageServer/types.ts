/*
 * Checks with zod the parts of a language server's answers that are used here: places, hover texts
 * and symbols. Types are inferred from the schemas, except for the symbol tree, which is written
 * out because it contains itself.
 */
import * as z from 'zod'

const position = z.object({ line: z.number(), character: z.number() })
/**
 * z.object drops keys it doesn't name, so an end that comes along is lost.
 */
const range = z.object({ start: position })

export const locationSchema = z.object({ uri: z.string(), range })
export type Location = z.infer<typeof locationSchema>

const saidSchema = z.union([z.string(), z.object({ value: z.string() })])

export const hoverSchema = z
  .object({ contents: z.union([saidSchema, z.array(saidSchema)]), range: range.optional() })
  .nullable()
export type Hover = NonNullable<z.infer<typeof hoverSchema>>

export interface DocumentSymbol {
  readonly name: string
  readonly kind: number
  readonly detail?: string | undefined
  readonly range: z.infer<typeof range>
  readonly children?: readonly DocumentSymbol[] | undefined
}

export const documentSymbolSchema: z.ZodType<DocumentSymbol> = z.object({
  name: z.string(),
  kind: z.number(),
  detail: z.string().optional(),
  range,
  // A getter, since documentSymbolSchema has no value yet while this object is being built.
  get children() {
    return z.array(documentSymbolSchema).optional()
  },
})

export const workspaceSymbolSchema = z.object({
  name: z.string(),
  kind: z.number(),
  location: locationSchema,
})
export type WorkspaceSymbol = z.infer<typeof workspaceSymbolSchema>
