import { isRecord, textOf } from '@marnu/maker-shared/records'
import {
  EDIT_COMMANDS,
  type PageDialog,
  type SiteLogin,
  type TypedLogin,
  type ViewNews,
} from '@marnu/maker-shared/webBrowserView'
import type { CDPSession, Dialog, FileChooser, Page } from 'playwright-core'
import type { WebSocket } from 'ws'
import { FurtherFiles, keepDownload } from './downloads'
import { dragFiles } from './fileDrag'
import { readIcon } from './icon'
import { createPageScripts, moved, type PageScriptSources, type PageScripts, type ScriptPlace } from './pageScripts'
import { createPictures, type Pictures } from './pictures'
import { type createScreens, type PageRoom, UNSEEN_ROOM } from './screens'
import { REST_MS, untilRest } from './untilRest'

/** The address of a page that the app has opened, before it leads anywhere. */
export const OWN_PAGE = 'about:blank#marnu-'
/** A page that answers nothing for so long hangs. */
const HANGS_MS = 4000
const LOOK_MS = 3000
/** What a page does so soon after a click or a key is what its user wanted. */
const WANTED_MS = 10_000

export interface ShownFacts {
  readonly url: string
  readonly title: string
  readonly favicon?: string
  readonly isAudible?: boolean
}

export interface ShownPageOptions {
  readonly scripts: PageScriptSources
  readonly place: ReturnType<typeof createScreens>
  readonly downloadsDir: string
  /** That of the page from which it comes. */
  readonly room?: PageRoom
  /** It leads to no other page, and opens none. */
  readonly isBound: boolean
  /** Keeps what people type in secret from agents. */
  readonly secrets: PageGuardian
  /** What sites ask for before the page comes. */
  readonly logins: LoginQuestions
  readonly onFacts: (facts: ShownFacts) => void
  /** The user has clicked on a field for files. */
  readonly onFilesWanted: (wanted: FilesWanted) => void
}

export interface FilesWanted {
  /** As the field says it: ".png, image/*". */
  readonly accept: string
  readonly kind: 'file' | 'files' | 'folder'
}

interface PageGuardian {
  /** False where an agent's script could hear it. */
  beforeTyping(isFocusOn: (fields: string) => Promise<boolean | undefined>): Promise<boolean>
  afterTyping(): Promise<void>
  /** In place of what stands in secret fields. */
  showDots(isOn: boolean): Promise<void>
  /** The user types all the same. */
  trustScripts(): void
  /** The user would rather have the page without those scripts. */
  loadAnew(): Promise<void>
}

interface LoginQuestions {
  readonly open: SiteLogin | undefined
  onChange(listener: () => void): () => void
  answer(id: string, typed: TypedLogin | undefined): void
}

type Said = Readonly<Record<string, unknown>>

const SCRIPTED: PageDialog = { kind: 'scripted', message: '', defaultValue: '' }
/** Texts of an input method among them. */
const isTyping = ({ type, event }: Said): boolean =>
  type === 'text' ||
  type === 'compose' ||
  type === 'paste' ||
  (type === 'key' && isRecord(event) && event.type !== 'keyUp')

/** The page can leave by it, and take along what stands in its fields. */
const canSendOff = ({ type, event }: Said): boolean =>
  isRecord(event) && (event.type === 'mousePressed' || (type === 'key' && event.key === 'Enter'))

/** Each window says it without anybody doing something there. */
const isByItself = ({ type, step }: Said): boolean => type === 'size' || (isRecord(step) && step.do === 'keep')

/** Every window shows them; all else answers the one that was used. */
const FOR_ALL: ReadonlySet<ViewNews['type']> = new Set([
  ...(['course', 'dialog', 'login', 'health', 'address', 'further-files'] as const),
])

/** A page as people see and use it: its pictures, their keys and clicks, and all that a browser shows around a page. */
export class ShownPage {
  readonly page: Page
  readonly #options: ShownPageOptions
  readonly #viewers = new Set<WebSocket>()
  /** What room each of them has for the page. */
  readonly #sizes = new WeakMap<WebSocket, Said>()
  /** Who has done something last. What comes of it is for them. */
  #user: WebSocket | undefined
  readonly #ready: Promise<{
    readonly devtools: CDPSession
    readonly scripts: PageScripts
    readonly pictures: Pictures
  }>
  /** What a new viewer has to know. */
  readonly #state = new Map<ViewNews['type'], ViewNews>()
  readonly #untold: ViewNews[] = []
  #facts: ShownFacts = { url: 'about:blank', title: '' }
  #room: PageRoom
  #dialog: Dialog | undefined
  #chooser: FileChooser | undefined
  readonly #furtherFiles = new FurtherFiles((count) => this.#tell({ type: 'further-files', count }))
  #point = { x: 0, y: 0 }
  #lastInput = Number.NEGATIVE_INFINITY
  #opensBehind = false
  /** Clicks choose what a comment is about. */
  #isPointing = false
  #isNew = true
  /** The next page is on its way: until it has come, this one answers nothing. */
  #isLeaving = false
  #choosing: ScriptPlace | undefined
  #dragged: object | undefined
  #isAskingAboutScripts = false
  /** Before a key the page is looked at, and all comes in its order nevertheless. */
  #last: Promise<unknown> = Promise.resolve()
  /** Once the app knows all that was typed so far, and can keep it from agents. */
  #typed: Promise<unknown> = Promise.resolve()

  constructor(page: Page, options: ShownPageOptions) {
    this.page = page
    this.#options = options
    this.#room = options.room ?? UNSEEN_ROOM
    this.#ready = this.#prepare()
    this.#ready.catch(() => {}) // the page has closed already
    const { logins } = options
    logins.onChange(() => this.#tell({ type: 'login', login: logins.open ?? null }))
    page.on('dialog', (dialog) => this.#showDialog(dialog))
    page.on('filechooser', (chooser) => void this.#askForFiles(chooser))
    page.on('download', (download) => this.isWanted && this.keepDownload(download))
    page.on('crash', () => this.#tell({ type: 'health', health: 'gone' }))
    page.on('close', () => {
      this.#furtherFiles.answer(false)
      for (const viewer of this.#viewers) viewer.close()
    })
  }

  get facts(): ShownFacts {
    return this.#facts
  }

  get isBound(): boolean {
    return this.#options.isBound
  }

  get isSeen(): boolean {
    return this.#viewers.size > 0
  }

  get room(): PageRoom {
    return this.#room
  }

  get ready(): Promise<unknown> {
    return this.#ready
  }

  /** When people have last done something here. */
  get lastInput(): number {
    return this.#lastInput
  }

  /** Whether that was just now, and so what follows is what they want. */
  get isWanted(): boolean {
    return performance.now() - this.#lastInput < WANTED_MS
  }

  /** Whether what a click opens stays behind the page. */
  get opensBehind(): boolean {
    return this.#opensBehind
  }

  /** People's input goes first: an agent's deed waits until they rest. */
  untilPeopleRest(): Promise<void> {
    return untilRest(() => (this.#isPointing ? REST_MS : this.#lastInput + REST_MS - performance.now()))
  }

  /** Who doesn't look at the page has nothing to lose there. */
  get isLeftUnasked(): boolean {
    return !(this.isWanted && this.isSeen)
  }

  async attach(viewer: WebSocket): Promise<void> {
    const { pictures } = await this.#ready
    this.#viewers.add(viewer)
    viewer.on('close', () => {
      this.#viewers.delete(viewer)
      if (!this.#viewers.size) pictures.stop()
      this.#fitTo([...this.#viewers].at(-1))
      if (this.#isPointing) this.#takeCommentStep({ do: 'end' }).catch(() => {}) // the page has closed, too
    })
    for (const news of [...this.#state.values(), ...this.#untold.splice(0)]) viewer.send(JSON.stringify(news))
    if (pictures.last) viewer.send(pictures.last)
    pictures.start()
    void this.#watchHealth()
  }

  async take(said: Said, viewer: WebSocket): Promise<void> {
    const { secrets } = this.#options
    const isKey = isTyping(said)
    if (said.type === 'size') this.#sizes.set(viewer, said)
    if (!isByItself(said) && this.#user !== viewer) {
      this.#user = viewer
      if (this.#viewers.size > 1) this.#fitTo(viewer)
    }
    // Agents wait from now on, also while this key does.
    if (isKey) this.#lastInput = performance.now()
    const isFocusOn = async (fields: string) => (await this.#ready).scripts.isFocusOn(fields)
    // An answer to a question waits for nothing that the question holds up.
    const isAnswer = ['dialog', 'login', 'further-files'].includes(String(said.type))
    const typed = this.#typed
    const mayPass = isAnswer
      ? Promise.resolve(true)
      : this.#last.then(async () => {
          if (canSendOff(said)) await typed
          return !isKey || secrets.beforeTyping(isFocusOn)
        })
    if (!isAnswer) this.#last = mayPass.catch(() => {})
    const pass = async () => {
      if (!(await mayPass)) {
        this.#isAskingAboutScripts = true
        return this.#tell({ type: 'dialog', dialog: SCRIPTED })
      }
      await this.#take(said)
      if (isKey) await secrets.afterTyping()
    }
    const passed = pass()
    if (isKey) this.#typed = Promise.allSettled([typed, passed])
    return passed
  }

  async #take(said: Said): Promise<void> {
    const { devtools, scripts } = await this.#ready
    const event = isRecord(said.event) ? said.event : {}
    // A blank is a text as well.
    const typed = typeof said.text === 'string' ? said.text : ''
    switch (said.type) {
      case 'size':
        return this.#resize(said)
      case 'mouse':
        if (event.type !== 'mouseMoved') this.#lastInput = performance.now()
        this.#point = { x: Number(event.x), y: Number(event.y) }
        if (event.type === 'mousePressed') {
          this.#furtherFiles.noteInput()
          // With these the browser itself opens links behind the page.
          this.#opensBehind = event.button === 'middle' || (Number(event.modifiers) & 6) !== 0
        }
        if (this.#dragged) await this.#drag(devtools, event)
        return void (await devtools.send('Input.dispatchMouseEvent', event as never))
      case 'key':
        this.#lastInput = performance.now()
        if (event.type !== 'keyUp' && event.autoRepeat !== true) this.#furtherFiles.noteInput()
        this.#opensBehind = false
        return void (await devtools.send('Input.dispatchKeyEvent', event as never))
      case 'compose': {
        const [selectionStart, selectionEnd] = [Number(said.start), Number(said.end)]
        await devtools.send('Input.imeSetComposition', { text: typed, selectionStart, selectionEnd })
        return this.#tellCaret(scripts)
      }
      case 'text':
        return void (await devtools.send('Input.insertText', { text: typed }))
      case 'paste': {
        const rest = await scripts.call('paste', [said.content])
        if (typeof rest === 'string' && rest) await devtools.send('Input.insertText', { text: rest })
        return
      }
      case 'edit': {
        const command = EDIT_COMMANDS.find((known) => known === said.command)
        if (!command) return
        this.#lastInput = performance.now()
        return void (await scripts.call('edit', [command]))
      }
      case 'find': {
        const query = textOf(said.query) ?? ''
        if (!query) return void (await scripts.call('clearFound', [], 'main'))
        const found = await scripts.call('find', [query, Number(said.step)], 'main')
        if (isRecord(found)) {
          this.#tell({ type: 'found', query, count: Number(found.count), index: Number(found.index) })
        }
        return
      }
      case 'files':
        if (said.step === 'drop') this.#lastInput = performance.now()
        return dragFiles(devtools, said)
      case 'login': {
        this.#lastInput = performance.now()
        const { name = '', password = '' } = isRecord(said.typed) ? said.typed : {}
        const typed = isRecord(said.typed) ? { name: String(name), password: String(password) } : undefined
        return this.#options.logins.answer(String(said.id), typed)
      }
      case 'further-files':
        return this.#furtherFiles.answer(said.isWanted === true)
      case 'comment':
        return this.#takeCommentStep(isRecord(said.step) ? said.step : {})
      case 'choose': {
        const place = this.#choosing
        this.#choosing = undefined
        if (place && said.value !== null) await scripts.call('answerChoice', [said.id, said.value], place)
        return
      }
      case 'dialog': {
        const dialog = this.#dialog
        this.#dialog = undefined
        this.#tell({ type: 'dialog', dialog: null })
        if (this.#isAskingAboutScripts) {
          this.#isAskingAboutScripts = false
          if (said.isAccepted === true) await this.#options.secrets.loadAnew()
          else this.#options.secrets.trustScripts()
          return
        }
        if (said.isAccepted === true) await dialog?.accept(textOf(said.text))
        else await dialog?.dismiss()
      }
    }
  }

  async #takeCommentStep(step: Said): Promise<void> {
    const { scripts } = await this.#ready
    const isSwitched = step.do === 'start' || step.do === 'end'
    if (isSwitched) this.#isPointing = step.do === 'start'
    await Promise.all([
      scripts.call('takeCommentStep', [step], 'main'),
      // With a comment goes a picture.
      isSwitched && this.#options.secrets.showDots(this.#isPointing),
    ])
  }

  /** The field for files that the user has clicked on gets what they have chosen. */
  async giveFiles(paths: readonly string[]): Promise<void> {
    const chooser = this.#chooser
    this.#chooser = undefined
    await chooser?.setFiles([...paths])
  }

  async #prepare() {
    const { page } = this
    const devtools = await page.context().newCDPSession(page)
    const scripts = createPageScripts(page, devtools, this.#options.scripts, (word, place) => this.#hear(word, place))
    const pictures = createPictures(devtools, (picture) => this.#show(picture))
    devtools.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      pictures.renew()
      this.#isPointing = false
      this.#isLeaving = false
      if (frame.url !== 'about:blank') this.#isNew = false
      this.#note({
        url: frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''),
        title: '',
        favicon: '',
        isAudible: false,
      })
      if (this.#state.has('health')) this.#tell({ type: 'health', health: 'well' })
    })
    devtools.on('Page.navigatedWithinDocument', ({ url, frameId }) => {
      if (frameId === mainFrameId) this.#note({ url })
    })
    let mainFrameId = ''
    const tellCourse = async (isLoading: boolean) => {
      const { currentIndex, entries } = await devtools.send('Page.getNavigationHistory')
      // The empty page before the first one is none to go back to.
      const first = entries[0]?.url.startsWith(OWN_PAGE) ? 1 : 0
      const [canGoBack, canGoForward] = [currentIndex > first, currentIndex < entries.length - 1]
      this.#tell({ type: 'course', isLoading, canGoBack, canGoForward })
      // Agents go back as well.
      if (!isLoading && first && currentIndex === 1 && !canGoForward) await devtools.send('Page.resetNavigationHistory')
    }
    const onCourse = (isLoading: boolean) => {
      return ({ frameId }: { readonly frameId: string }) => {
        if (frameId !== mainFrameId) return
        this.#isLeaving = isLoading
        tellCourse(isLoading).catch(() => {}) // the page is closing
      }
    }
    devtools.on('Page.frameStartedLoading', onCourse(true))
    devtools.on('Page.frameStoppedLoading', onCourse(false))
    devtools.on('Page.javascriptDialogClosed', () => {
      this.#dialog = undefined
      this.#tell({ type: 'dialog', dialog: null })
    })
    devtools.on('Input.dragIntercepted', ({ data }) => {
      this.#dragged = data
      const event = { type: 'dragEnter', data, ...this.#point } as const
      devtools.send('Input.dispatchDragEvent', event).catch(() => {}) // the page is closing
    })
    await Promise.all([scripts.ready, devtools.send('Input.setInterceptDrags', { enabled: true })])
    const { frame } = (await devtools.send('Page.getFrameTree')).frameTree
    mainFrameId = frame.id
    this.#note({ url: frame.unreachableUrl ?? frame.url })
    await this.#options.place(devtools, this.#room)
    if (!this.#state.has('course')) await tellCourse(false)
    return { devtools, scripts, pictures }
  }

  /** What the user drags within the page. */
  async #drag(devtools: CDPSession, { type, modifiers }: Said): Promise<void> {
    const data = this.#dragged
    if (!data || type === 'mouseWheel') return
    const isEnd = type !== 'mouseMoved'
    if (isEnd) this.#dragged = undefined
    const event = { data: data as never, modifiers: Number(modifiers) || 0, ...this.#point }
    await devtools.send('Input.dispatchDragEvent', { type: 'dragOver', ...event })
    if (isEnd) await devtools.send('Input.dispatchDragEvent', { type: 'drop', ...event })
  }

  /** Of several windows the page fits the one that is used. */
  #fitTo(viewer: WebSocket | undefined): void {
    const size = viewer && this.#sizes.get(viewer)
    if (size) this.#resize(size).catch(() => {}) // the page has closed, too
  }

  async #resize({ width, height, density, zoom }: Said): Promise<void> {
    const { devtools } = await this.#ready
    const isSound = (value: unknown, most: number) => Number(value) > 0 && Number(value) <= most
    if (![width, height].every((value) => isSound(value, 8000)) || ![density, zoom].every((one) => isSound(one, 8)))
      return
    this.#room = { width: Number(width), height: Number(height), density: Number(density), zoom: Number(zoom) }
    await this.#options.place(devtools, this.#room)
  }

  #hear(word: Said, place: ScriptPlace) {
    const { offset } = place
    const at = { x: Number(word.x) + offset.x, y: Number(word.y) + offset.y }
    switch (word.type) {
      case 'press':
        place.offset = { x: this.#point.x - Number(word.x), y: this.#point.y - Number(word.y) }
        return
      case 'icon':
        return void this.#takeIcon(String(word.icon))
      case 'title':
        return this.#note({ title: String(word.title) })
      case 'sound':
        return this.#note({ isAudible: word.isAudible === true })
      case 'cursor':
        return this.#tell(word as never)
      case 'menu':
        return this.#tell({ ...word, ...at } as never)
      case 'choice':
        this.#choosing = place
        return this.#tell({ ...word, place: moved(word.place as never, offset) } as never)
      case 'copied':
      case 'capture':
      case 'passkey':
        // Else any page could fill the clipboard at any time.
        if (this.isWanted) this.#tell(word as never)
    }
  }

  async #takeIcon(url: string): Promise<void> {
    const { devtools, scripts } = await this.#ready
    const { url: pageUrl } = this.#facts
    const favicon = await readIcon({ devtools, scripts, pageUrl }, url).catch(() => '') // many name one that isn't there
    if (URL.parse(this.#facts.url)?.origin === URL.parse(pageUrl)?.origin) this.#note({ favicon })
  }

  async #tellCaret(scripts: PageScripts): Promise<void> {
    const place = await scripts.call('caret')
    if (isRecord(place)) this.#tell({ type: 'caret', place: place as never })
  }

  #showDialog(dialog: Dialog): void {
    const kind = dialog.type() as PageDialog['kind']
    if (kind === 'beforeunload' && this.isLeftUnasked) return void dialog.accept().catch(() => {})
    this.#dialog = dialog
    const shown = { kind, message: dialog.message().slice(0, 16_000), defaultValue: dialog.defaultValue() }
    this.#tell({ type: 'dialog', dialog: shown })
  }

  async #askForFiles(chooser: FileChooser): Promise<void> {
    if (!this.isWanted || !this.#viewers.size) return
    this.#chooser = chooser
    const field = chooser.element()
    const [accept, folder] = await Promise.all([field.getAttribute('accept'), field.getAttribute('webkitdirectory')])
    const kind = folder !== null ? 'folder' : chooser.isMultiple() ? 'files' : 'file'
    this.#options.onFilesWanted({ accept: accept ?? '', kind })
  }

  /** A download that the user wants goes where they keep theirs. */
  readonly keepDownload = (download: Parameters<typeof keepDownload>[0]): void => {
    const user = this.#user
    const isWanted = this.#furtherFiles.isWanted()
    void keepDownload(download, this.#options.downloadsDir, (news) => this.#tell(news, user), isWanted)
  }

  /** Shows whoever has clicked here the tab that has come of it. */
  readonly lead = (tabId: string): void => this.#tell({ type: 'lead', tabId })

  async #watchHealth(): Promise<void> {
    if (this.#viewers.size !== 1) return
    const { devtools } = await this.#ready
    while (this.#viewers.size && !this.page.isClosed()) {
      const answer = devtools.send('Runtime.evaluate', { expression: '0' }).then(
        () => true,
        () => false,
      )
      const isWell = await Promise.race([answer, pause(HANGS_MS)])
      if (isWell === undefined && !this.#dialog && !this.#isLeaving) {
        this.#tell({ type: 'health', health: 'hanging' })
        if (await answer) this.#tell({ type: 'health', health: 'well' })
      }
      if (isWell === false) return
      await pause(LOOK_MS)
    }
  }

  #note(facts: Partial<ShownFacts>): void {
    const next = { ...this.#facts, ...facts }
    if (JSON.stringify(next) === JSON.stringify(this.#facts)) return
    this.#facts = next
    if (this.isBound) this.#tell({ type: 'address', address: next.url })
    // The tab still says where it leads.
    if (!this.#isNew || next.url !== 'about:blank' || next.title) this.#options.onFacts(next)
  }

  #tell(news: ViewNews, user = this.#user): void {
    // How a download has ended is told to whoever looks next.
    if (news.type === 'download' && !this.#viewers.size) this.#untold.push(news)
    if (['course', 'dialog', 'login', 'health', 'cursor', 'further-files'].includes(news.type))
      this.#state.set(news.type, news)
    const asked = user && this.#viewers.has(user) ? [user] : [...this.#viewers].slice(-1)
    for (const viewer of FOR_ALL.has(news.type) ? this.#viewers : asked) viewer.send(JSON.stringify(news))
  }

  /** Who is slow gets fewer pictures; who takes none at all keeps nobody waiting. */
  #show(picture: Buffer): Promise<unknown> {
    const sent = [...this.#viewers].map((viewer) => new Promise((resolve) => viewer.send(picture, resolve)))
    return Promise.race([Promise.all(sent), pause(1000)])
  }
}

const pause = (ms: number) => new Promise<undefined>((resolve) => setTimeout(resolve, ms, undefined))
