import type {
  EntryInfo,
  FileAt,
  FileVersion,
  OpenedFile,
  SaveRequest,
  SaveResult,
  UnsavedText,
} from '@marnu/maker-shared/channels'
import { Store } from '../../../ui/Store'

export interface OpenFileState {
  readonly status: 'loading' | 'text' | 'binary' | 'gone' | 'unreadable'
  readonly info: EntryInfo | null
  /** The text as it lies on the disk, without what the user has changed. */
  readonly savedText: string
  readonly isEditable: boolean
  readonly truncated: boolean
  readonly isModified: boolean
  readonly isSaving: boolean
  /** What has become of the file since the user's changes began. */
  readonly conflict: 'changed' | 'gone' | null
  /** The changes are from an earlier visit. */
  readonly isRestored: boolean
  /** Grows with each text that was taken over from another window. */
  readonly followed: number
}

export interface OpenFileDeps {
  stat(file: FileAt): Promise<EntryInfo>
  readFile(file: FileAt): Promise<OpenedFile>
  writeFile(file: SaveRequest): Promise<SaveResult>
  readonly unsaved: {
    read(file: FileAt): Promise<UnsavedText | null>
    keep(file: FileAt & { unsaved: UnsavedText | null }): Promise<void>
  }
  isMissing(failure: unknown): boolean
  /** Whether the user's text may take the place of what others have written. */
  confirmReplace(): Promise<boolean>
  /** A text could not be written to its file, or not even be kept. */
  report(failure: unknown, what: 'save' | 'keep'): void
}

/** A crash costs no more than this. */
const KEEP_MS = 500
const RETRY_MS = 5000

/**
 * A file in the panel. It follows the file on the disk, never writes over what others have written without a question, and
 * keeps the text that isn't saved with the host.
 */
export class OpenFile extends Store<OpenFileState> {
  readonly place: FileAt
  readonly #deps: OpenFileDeps
  #version: FileVersion = null
  #text = () => ''
  #keepTimer: ReturnType<typeof setTimeout> | undefined
  #isKept = false
  #isReleased = false
  /** The user knows that the text can't be kept. */
  #isTold = false
  #isLooking = false
  #mustLookAgain = false
  #loading: Promise<void> | undefined
  #saving: Promise<boolean> | undefined

  constructor(place: FileAt, deps: OpenFileDeps) {
    super({
      status: 'loading',
      info: null,
      savedText: '',
      isEditable: false,
      truncated: false,
      isModified: false,
      isSaving: false,
      conflict: null,
      isRestored: false,
      followed: 0,
    })
    this.place = place
    this.#deps = deps
  }

  /** The text with the user's changes. */
  readonly currentText = (): string => this.#text()

  readonly load = (): Promise<void> => {
    this.#loading = this.#load()
    return this.#loading
  }

  async #load(): Promise<void> {
    const [file, kept] = await Promise.allSettled([
      this.#deps.readFile(this.place),
      this.#deps.unsaved.read(this.place),
    ])
    const unsaved = kept.status === 'fulfilled' ? kept.value : null
    if (kept.status === 'rejected') this.#deps.report(kept.reason, 'keep')
    const isGone = file.status === 'rejected' && this.#deps.isMissing(file.reason)
    if (file.status === 'fulfilled') this.#show(file.value)
    else if (!unsaved || !isGone) return this.#change({ status: isGone ? 'gone' : 'unreadable' })
    if (!unsaved) return
    const found = this.#version
    this.#isKept = true
    this.#version = unsaved.version
    this.#text = () => unsaved.text
    this.#change({
      status: 'text',
      isEditable: true,
      isModified: true,
      isRestored: true,
      conflict: isGone ? 'gone' : found === unsaved.version ? null : 'changed',
    })
  }

  /** Another window has kept a text of this file, has saved it or given it up. */
  readonly follow = async (): Promise<void> => {
    await this.#loading // it may have asked before that text was there
    const unsaved = await this.#deps.unsaved.read(this.place)
    const { isModified, conflict, followed } = this.getSnapshot()
    // The user has gone on writing here.
    if (this.#keepTimer !== undefined || this.#isReleased) return
    this.#isKept = unsaved !== null
    if (unsaved) {
      const isOld = !isModified && unsaved.version !== this.#version
      this.#version = unsaved.version
      this.#text = () => unsaved.text
      const now = { status: 'text', isEditable: true, isModified: true, followed: followed + 1 } as const
      this.#change({ ...now, conflict: isOld ? 'changed' : conflict })
    } else if (isModified) {
      await this.#read({ isSettled: true })
      this.#change({ isRestored: false })
    }
  }

  /** The editor tells every change, and how to read the text when it is needed. */
  readonly edit = (text: () => string, isModified: boolean): void => {
    this.#text = text
    if (isModified !== this.getSnapshot().isModified) this.#change({ isModified })
    this.#keepTimer ??= setTimeout(() => void this.keep(), KEEP_MS)
  }

  /** Gives the host what isn't saved, at once. */
  readonly keep = async (): Promise<void> => {
    clearTimeout(this.#keepTimer)
    this.#keepTimer = undefined
    const { isModified } = this.getSnapshot()
    if (this.#isReleased || (!isModified && !this.#isKept)) return
    this.#isKept = isModified
    const unsaved = isModified ? { text: this.#text(), version: this.#version } : null
    try {
      await this.#deps.unsaved.keep({ ...this.place, unsaved })
      this.#isTold = false
    } catch (failure) {
      if (!this.#isTold) this.#deps.report(failure, 'keep')
      this.#isTold = true
      this.#keepTimer ??= setTimeout(() => void this.keep(), RETRY_MS)
    }
  }

  /** The file has another name now, and its unsaved text has gone with it. */
  readonly release = (): void => {
    clearTimeout(this.#keepTimer)
    this.#isReleased = true
  }

  /** True once the text lies in the file. */
  readonly save = (): Promise<boolean> => {
    this.#saving ??= this.#save().finally(() => {
      this.#saving = undefined
      this.#change({ isSaving: false })
    })
    return this.#saving
  }

  async #save(): Promise<boolean> {
    if (!this.getSnapshot().isModified) return true
    this.#change({ isSaving: true })
    const content = this.#text()
    try {
      let result = await this.#deps.writeFile({ ...this.place, content, version: this.#version })
      while (!result.saved) {
        this.#change({ conflict: result.version === null ? 'gone' : 'changed' })
        // Where the file is gone, nothing is lost.
        if (result.version !== null && !(await this.#deps.confirmReplace())) return false
        result = await this.#deps.writeFile({ ...this.place, content, version: result.version })
      }
      const { version, mtimeMs, size } = result
      this.#version = version
      this.#change({
        info: { relPath: this.place.relPath, type: 'file', size, mtimeMs },
        savedText: content,
        isModified: this.#text() !== content,
        conflict: null,
        isRestored: false,
      })
      await this.keep()
      return true
    } catch (failure) {
      this.#deps.report(failure, 'save')
      return false
    }
  }

  /** Back to what lies on the disk. */
  readonly discard = async (): Promise<void> => {
    this.#change({ isModified: false, conflict: null, isRestored: false })
    this.#isKept = true
    await this.keep()
    await this.#read()
  }

  /** Something has changed in the file's folder. */
  readonly look = async (): Promise<void> => {
    this.#mustLookAgain = true
    if (this.#isLooking) return
    this.#isLooking = true
    while (this.#mustLookAgain) {
      this.#mustLookAgain = false
      await this.#saving
      await this.#lookOnce()
    }
    this.#isLooking = false
  }

  async #lookOnce(): Promise<void> {
    const { info, status } = this.getSnapshot()
    if (status === 'loading') return
    try {
      const { mtimeMs, size } = await this.#deps.stat(this.place)
      if (status !== 'gone' && info?.mtimeMs === mtimeMs && info.size === size) return
    } catch {
      // Reading it tells what is wrong.
    }
    await this.#read()
  }

  /** Once another window has settled what was changed, the disk alone counts. */
  async #read({ isSettled = false } = {}): Promise<void> {
    try {
      const file = await this.#deps.readFile(this.place)
      if (isSettled || !this.getSnapshot().isModified) return this.#show(file)
      const version = file.kind === 'text' ? file.version : undefined
      this.#change({ info: infoOf(file), conflict: version === this.#version ? null : 'changed' })
    } catch (failure) {
      const isGone = this.#deps.isMissing(failure)
      if (this.getSnapshot().isModified && !isSettled) this.#change(isGone ? { conflict: 'gone' } : {})
      else this.#change({ status: isGone ? 'gone' : 'unreadable', isModified: false })
    }
  }

  #show(file: OpenedFile) {
    const info = infoOf(file)
    if (file.kind === 'binary') return this.#change({ status: 'binary', info })
    const { content, version, isEditable, truncated } = file
    this.#version = version
    this.#text = () => content
    this.#change({ status: 'text', info, savedText: content, isEditable, truncated, isModified: false, conflict: null })
  }

  #change(change: Partial<OpenFileState>): void {
    this.replace({ ...this.getSnapshot(), ...change })
  }
}

const infoOf = ({ relPath, type, size, mtimeMs }: EntryInfo): EntryInfo => ({ relPath, type, size, mtimeMs })
