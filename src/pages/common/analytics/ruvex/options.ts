/** What a deployment sets. */
export interface RuvexOptions {
  /** Also in the console. */
  readonly showLog: boolean
  readonly crossSubDomain: boolean
  readonly persistenceEnabled: boolean
  readonly persistencePrefix: string
  /** "cookie" or "localStorage". */
  readonly persistence: string
  /** An id to start with. */
  readonly uuid?: string
  readonly linker: readonly unknown[]
}
