// What browsers and Node both have, and the shared code may therefore use.
declare class URL {
  constructor(address: string, base?: string)
  static canParse(address: string, base?: string): boolean
  href: string
  readonly origin: string
  protocol: string
  username: string
  password: string
  host: string
  hostname: string
  port: string
  pathname: string
  search: string
  hash: string
  readonly searchParams: URLSearchParams
}
declare class URLSearchParams {
  constructor(init?: string | Record<string, string>)
  /**
   * Null means that the name is missing; a name given without a value yields an empty string.
   */
  get(name: string): string | null
  set(name: string, value: string): void
  has(name: string): boolean
  delete(name: string): void
  forEach(callback: (value: string, name: string) => void): void
  toString(): string
}
declare class TextEncoder {
  encode(text: string): Uint8Array
}
declare class TextDecoder {
  /**
   * With `fatal`, malformed bytes make decode throw; otherwise they turn into replacement
   * characters.
   */
  constructor(label?: string, options?: { fatal?: boolean })
  /**
   * With `stream`, a character cut off at the end of the bytes is kept for the next call.
   */
  decode(bytes?: Uint8Array, options?: { stream?: boolean }): string
}
declare const crypto: { randomUUID(): string }
declare function atob(text: string): string
/**
 * Throws for characters above U+00FF, so other text has to be encoded to bytes first.
 */
declare function btoa(text: string): string
declare function structuredClone<T>(value: T): T
/**
 * The timer is unknown because browsers return a number and Node an object.
 */
declare function setTimeout(callback: () => void, delayMs?: number): unknown
declare function clearTimeout(timer: unknown): void
