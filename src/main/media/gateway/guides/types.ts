import type { MediaCapability } from '@marnu/maker-shared/mediaPreferences'
import type { JsonRecord } from '@marnu/maker-shared/records'

export const MODEL_ACCESS_INVOCATION_GUIDE_SCHEMA_VERSION = 1

export const MODEL_ACCESS_MEDIA_CAPABILITIES = [
  'image.generate',
  'image.edit',
  'video.generate',
  'video.image_to_video',
] as const satisfies readonly MediaCapability[]

/** What a model of a kind is asked for without pictures, and with them. */
export const CAPABILITIES_OF = {
  image: { plain: 'image.generate', withPictures: 'image.edit' },
  video: { plain: 'video.generate', withPictures: 'video.image_to_video' },
} as const satisfies Readonly<Record<string, Readonly<Record<string, MediaCapability>>>>

export const MEDIA_KINDS = ['image', 'video', 'audio'] as const
export type GuideMediaKind = (typeof MEDIA_KINDS)[number]

/** Keys from the outside in; the index of a list is written as text. */
export type ObjectPath = readonly string[]

export const MEDIA_ENCODINGS = ['url', 'base64', 'data-url'] as const

/** Where an answer holds a medium. The key "*" stands for every entry of a list. */
export interface MediaEntry {
  readonly path: ObjectPath
  readonly encoding: (typeof MEDIA_ENCODINGS)[number]
  readonly kind: GuideMediaKind
}

/** What of the body goes as files of a form. */
export interface MultipartFile {
  readonly bodyField: string
  readonly formField: string
  readonly kind: GuideMediaKind
  readonly maxItems: number
}

export interface GuideRequest {
  readonly path: string
  readonly headers?: Readonly<Record<string, string>>
  readonly multipart?: readonly MultipartFile[]
  readonly bodyModelPath: ObjectPath
  readonly maxRequestBytes: number
}

export interface GuidePoll {
  /** "{taskId}" in it stands for the task. */
  readonly path: string
  readonly headers?: Readonly<Record<string, string>>
  readonly statusPath: ObjectPath
  /** What stands there at the end. Everything else means that the task goes on. */
  readonly succeeded: readonly string[]
  readonly failed: readonly string[]
  readonly media: readonly MediaEntry[]
}

export type GuideResponse =
  | { readonly mode: 'sync'; readonly media: readonly MediaEntry[] }
  | { readonly mode: 'async'; readonly taskIdPath: ObjectPath; readonly poll: GuidePoll }

export interface GuideOperation {
  readonly capability: MediaCapability
  /** For whoever writes the body. */
  readonly instructions: string
  readonly request: GuideRequest
  readonly response: GuideResponse
  readonly exampleBody: JsonRecord
  /** JSON Schema with `properties` and `required`. */
  readonly inputSchema: JsonRecord
  readonly officialDocs: string
}

export interface MediaInvocationGuide {
  readonly schemaVersion: number
  readonly guideId: string
  readonly revision: string
  readonly connection: { readonly providerId: string }
  readonly operations: readonly GuideOperation[]
}

export interface ResolvedMediaInvocationGuide {
  readonly modelId: string
  readonly guide: MediaInvocationGuide
}

/** The one operation that an invocation was prepared for, as it is stored with it. */
export interface PreparedMediaInvocationGuide
  extends Pick<GuideOperation, 'capability' | 'request' | 'response' | 'inputSchema'>,
    Pick<MediaInvocationGuide, 'guideId' | 'revision' | 'connection'> {
  readonly modelId: string
}

export type Parsed<T> = { readonly ok: true; readonly value: T } | { readonly ok: false; readonly error: string }
