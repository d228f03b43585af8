/** As far as this folder uses the package, which has no types of its own. */
declare module 'x11' {
  /** Of a failure that was dealt with the answer is true, or the client raises 'error' as well. */
  type Done<Answer> = (error: Error | null, answer: Answer) => boolean | void

  interface Client {
    on(event: 'error', listener: (error: Error) => void): void
    on(event: 'end', listener: () => void): void
    on(event: 'event', listener: (event: { name: string }) => void): void
    terminate(): void
    require<Extension>(name: string, done: Done<Extension>): void

    InternAtom(onlyIfExists: boolean, name: string, done: Done<number>): void
    GetSelectionOwner(selection: number, done: Done<number>): void
    GetProperty(
      del: 0,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      done: Done<{ type: number; format: number; data: Buffer }>,
    ): void
    QueryTree(window: number, done: Done<{ root: number; parent: number; children: number[] }>): void
    GetGeometry(window: number, done: Done<{ depth: number; width: number; height: number }>): void
    GetWindowAttributes(window: number, done: Done<{ klass: number; mapState: number; overrideRedirect: number }>): void
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      done: Done<{ child: number; destX: number; destY: number }>,
    ): void
    GetImage(
      format: number,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      done: Done<{ depth: number; data: Buffer }>,
    ): void
    GetInputFocus(done: Done<{ focus: number }>): void
    QueryPointer(window: number, done: Done<{ rootX: number; rootY: number; keyMask: number }>): void
    GetKeyboardMapping(first: number, count: number, done: Done<number[][]>): void
    GetModifierMapping(done: Done<number[][]>): void

    AllocID(): number
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: 0,
      depth: number,
      kind: number,
      visual: number,
      values: Record<string, number>,
    ): void
    ChangeWindowAttributes(window: number, values: Record<string, number>): void
    ConfigureWindow(window: number, values: Record<string, number>): void
    MapWindow(window: number): void
    DestroyWindow(window: number): void
    ClearArea(window: number, x: number, y: number, width: number, height: number, exposures: 0): void
    CreateColormap(id: number, window: number, visual: number, allocate: 0): void
    FreeColormap(id: number): void
    CreatePixmap(id: number, drawable: number, depth: number, width: number, height: number): void
    FreePixmap(id: number): void
    CreateGC(id: number, drawable: number, values: Record<string, number>): void
    FreeGC(id: number): void
    PutImage(
      format: number,
      drawable: number,
      context: number,
      width: number,
      height: number,
      x: number,
      y: number,
      padding: 0,
      depth: number,
      data: Buffer,
    ): void
    ChangeProperty(mode: 0, window: number, name: number, type: number, format: 8, data: string): void
    ChangeKeyboardMapping(first: number, columns: number, keysyms: number[]): void
    SendClientMessage(to: number, about: number, type: number, format: 32, data: number[]): void
    SetInputFocus(window: number, revertTo: number): void
    RaiseWindow(window: number): void
  }

  interface Display {
    client: Client
    screen: {
      root: number
      pixel_width: number
      pixel_height: number
      /** The visuals of each depth, by their number. */
      depths: Record<number, Record<number, { class: number }>>
    }[]
    image_byte_order: number
    min_keycode: number
    max_keycode: number
    format: Record<number, { bits_per_pixel: number }>
  }

  const x11: {
    createClient(
      options: { display: string; shm: false },
      done: (error: Error | undefined, display: Display) => void,
    ): Client
  }
  export default x11
  export type { Client, Display, Done }
}
