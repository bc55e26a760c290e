/** The part of the package that the app uses. An answer handler returns true when it has dealt with the error itself. */
declare module 'x11' {
  // The error comes first and is null or undefined on success, so look at it before using the
  // answer.
  type Answer<T> = (error: Error | null | undefined, answer: T) => boolean | undefined

  // All fields but area are declared as present, yet an X event carries only those of its kind.
  // Check name before reading any other.
  export interface XEvent {
    readonly name: string
    readonly wid: number
    readonly keycode: number
    /**
     * Set for windows such as menus and tooltips, which the window manager leaves alone. The
     * search for a program's new window passes them over.
     */
    readonly overrideRedirect: boolean
    readonly atom: number
    readonly state: number
    /**
     * Milliseconds of the X server's own clock in 32 bits, which start again from 0 after about
     * 49.7 days. Only differences between such times mean something, not a comparison with
     * Date.now().
     */
    readonly time: number
    readonly owner: number
    readonly requestor: number
    readonly selection: number
    readonly target: number
    readonly property: number
    /** What has been drawn on. */
    readonly area?: { readonly x: number; readonly y: number; readonly w: number; readonly h: number }
  }

  export interface XProperty {
    readonly type: number
    readonly format: 0 | 8 | 16 | 32
    /**
     * More than 0 when the property is longer than the part that was asked for; the rest takes
     * another GetProperty with a higher offset.
     */
    readonly bytesAfter: number
    readonly data: Buffer
  }

  interface Geometry {
    readonly width: number
    readonly height: number
  }

  export interface XTest {
    readonly KeyPress: number
    readonly KeyRelease: number
    readonly ButtonPress: number
    readonly ButtonRelease: number
    readonly MotionNotify: number
    FakeInput(type: number, keycode: number, time: number, window: number, x: number, y: number): void
  }

  export interface XShape {
    readonly Op: { readonly Set: number }
    readonly Kind: { readonly Bounding: number }
    /**
     * Op.Set replaces the former shape. An empty list therefore leaves nothing of the window to be
     * seen, though it stays mapped.
     */
    Rectangles(
      op: number,
      kind: number,
      window: number,
      x: number,
      y: number,
      rectangles: readonly (readonly [x: number, y: number, width: number, height: number])[],
    ): void
  }

  export interface XRes {
    readonly ClientIdMask: { readonly LocalClientPID: number }
    QueryClientIds(
      wanted: readonly { readonly client: number; readonly mask: number }[],
      done: Answer<readonly { readonly value: readonly number[] }[]>,
    ): void
  }

  export interface XInerama {
    QueryScreens(
      done: Answer<
        readonly { readonly x: number; readonly y: number; readonly width: number; readonly height: number }[]
      >,
    ): void
  }

  export interface XFixes {
    readonly SelectionEventMask: { readonly SetSelectionOwner: number }
    SelectSelectionInput(window: number, selection: number, mask: number): void
    GetCursorImage(done: Answer<XCursor>): void
  }

  // The pointer's place is x and y, and the hot spot is counted from the image's corner. With the
  // pointer at 500, 300 and a hot spot of 4, 4 the image begins at 496, 296.
  export interface XCursor {
    readonly x: number
    readonly y: number
    readonly width: number
    readonly height: number
    readonly xhot: number
    readonly yhot: number
    readonly cursorSerial: number
    /** Blue, green, red and how much of it covers what is below; the colours are multiplied by that. */
    readonly cursorImage: Buffer
  }

  export interface XDamage {
    readonly ReportLevel: { readonly BoundingBox: number }
    Create(damage: number, drawable: number, level: number): void
    /**
     * Zeros for repair and parts mean that all damage so far is dealt with. At the level
     * BoundingBox the server reports only when the box grows, so without this call, drawing inside
     * the same box again goes unreported.
     */
    Subtract(damage: number, repair: 0, parts: 0): void
  }

  export interface XRandr {
    readonly NotifyMask: { readonly ScreenChange: number }
    SelectInput(window: number, mask: number): void
    GetScreenResourcesCurrent(window: number, done: Answer<XScreenResources>): void
    GetOutputInfo(output: number, time: number, done: Answer<XOutput>): void
    GetCrtcInfo(crtc: number, time: number, done: Answer<XCrtc>): void
    /**
     * The server refuses a size that an active CRTC doesn't fit into. Enlarge the screen before
     * setting a bigger mode, and shrink it only after setting the smaller one.
     */
    SetScreenSize(window: number, width: number, height: number, widthMm: number, heightMm: number): void
    /** Status 0 means that it is done. */
    SetCrtcConfig(
      crtc: number,
      time: number,
      configTime: number,
      x: number,
      y: number,
      mode: number,
      rotation: number,
      outputs: readonly number[],
      done: Answer<{ readonly status: number }>,
    ): void
  }

  export interface XScreenResources {
    /**
     * Goes back to the server as configTime in SetCrtcConfig, which fails with a status other than
     * 0 if the configuration has changed since.
     */
    readonly config_timestamp: number
    readonly outputs: readonly number[]
    readonly modeinfos: readonly (Geometry & { readonly id: number })[]
  }

  export interface XOutput {
    readonly name: string
    /**
     * It is 0 while nothing drives the output.
     */
    readonly crtc: number
    readonly modes: readonly number[]
  }

  export interface XCrtc extends Geometry {
    readonly x: number
    readonly y: number
    readonly mode: number
    readonly rotation: number
    readonly output: readonly number[]
  }

  interface Extensions {
    readonly fixes: XFixes
    readonly damage: XDamage
    readonly randr: XRandr
    readonly xtest: XTest
    readonly shape: XShape
    readonly res: XRes
    readonly xinerama: XInerama
  }

  export interface XClient {
    /**
     * Only reserves a number on the client's side. Nothing exists on the server until a request
     * such as CreateWindow uses it.
     */
    AllocID(): number
    on(event: 'event', listener: (event: XEvent) => void): void
    on(event: 'error', listener: (error: Error) => void): void
    on(event: 'end', listener: () => void): void
    terminate(): void
    require<K extends keyof Extensions>(name: K, done: Answer<Extensions[K]>): void
    /**
     * With onlyIfExists the answer for an unknown name is 0 instead of a new atom.
     */
    InternAtom(onlyIfExists: boolean, name: string, done: Answer<number>): void
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void
    /**
     * The mask replaces what this connection had selected on the window before, so a second user
     * of the same window must include the first one's bits. 0 ends all events from it; other
     * connections keep their own masks.
     */
    ChangeWindowAttributes(window: number, values: { readonly eventMask: number }, done?: Answer<void>): void
    /**
     * A mapState of 0 is unmapped, 1 is mapped below an unmapped ancestor, and 2 is viewable.
     */
    GetWindowAttributes(window: number, done: Answer<{ readonly mapState: number }>): void
    GetGeometry(window: number, done: Answer<Geometry>): void
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      done: Answer<{ readonly destX: number; readonly destY: number }>,
    ): void
    ConfigureWindow(
      window: number,
      values: { readonly x?: number; readonly y?: number; readonly width?: number; readonly height?: number },
      done?: Answer<void>,
    ): void
    MapWindow(window: number, done?: Answer<void>): void
    UnmapWindow(window: number, done?: Answer<void>): void
    /**
     * Offset and length count units of four bytes, whatever the format: a length of 1000 brings up
     * to 4000 bytes, and the next part begins at offset 1000. Type 0 takes any type. With deletes
     * the property goes only once its end has been read.
     */
    GetProperty(
      deletes: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      done: Answer<XProperty>,
    ): void
    /** Replaces with mode 0, appends with mode 2. */
    ChangeProperty(
      mode: 0 | 2,
      window: number,
      name: number,
      type: number,
      format: number,
      data: Buffer | readonly number[],
      done?: Answer<void>,
    ): void
    DeleteProperty(window: number, name: number, done?: Answer<void>): void
    SetSelectionOwner(owner: number, selection: number, time: number): void
    GetSelectionOwner(selection: number, done: Answer<number>): void
    /**
     * Has no answer of its own: the result arrives as a SelectionNotify event, whose property is 0
     * when the owner refuses.
     */
    ConvertSelection(requestor: number, selection: number, target: number, property: number, time: number): void
    SendEvent(
      destination: number,
      propagate: 0 | 1,
      eventMask: number,
      event: Readonly<Record<string, unknown>>,
      done?: Answer<void>,
    ): void
    SendClientMessage(destination: number, window: number, type: number, format: 32, data: readonly number[]): void
    /**
     * The modifiers must match exactly, so a grab without the bit of Caps Lock or Num Lock doesn't
     * fire while that lock is on. The answer is an error if another client holds the same
     * combination.
     */
    GrabKey(
      window: number,
      ownerEvents: 0 | 1,
      modifiers: number,
      keycode: number,
      pointerMode: 0 | 1,
      keyboardMode: 0 | 1,
      done: Answer<void>,
    ): void
    UngrabKey(window: number, keycode: number, modifiers: number): void
    /**
     * 32 bytes with one bit for each keycode: keycode 38 is bit 6 of byte 4, as 38 = 4 * 8 + 6.
     */
    QueryKeymap(done: Answer<Buffer>): void
    GetKeyboardMapping(first: number, count: number, done: Answer<readonly (readonly number[])[]>): void
    QueryPointer(
      window: number,
      done: Answer<{ readonly rootX: number; readonly rootY: number; readonly keyMask: number }>,
    ): void
    /** Format 2: the colours of each point stand together. */
    GetImage(
      format: 2,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      done: Answer<{ readonly depth: number; readonly data: Buffer }>,
    ): void
    GetInputFocus(done: Answer<{ readonly focus: number }>): void
    /**
     * The server refuses a window that isn't viewable, so it has to be mapped first.
     */
    SetInputFocus(window: number, revertTo: number, done?: Answer<void>): void
  }

  export interface XDisplay {
    readonly client: XClient
    readonly screen: readonly {
      readonly root: number
      readonly pixel_width: number
      readonly pixel_height: number
    }[]
    readonly min_keycode: number
    readonly max_keycode: number
  }

  const x11: {
    createClient(options: { readonly display: string; readonly shm: false }, done: Answer<XDisplay>): XClient
    readonly eventMask: {
      readonly SubstructureNotify: number
      readonly StructureNotify: number
      readonly PropertyChange: number
    }
  }
  export default x11
}
