interface TextPiece {
  readonly text: string
  /** Of the file or folder that the text names. */
  readonly path?: string
}

/** `@src/app.ts` and `@"my notes.md"` as the composer writes them, and the full path of a picture. */
const FILE_NAME =
  /(?<=^|\s)(?:@"([^"\n]+)"|@([^\s"]*[^\s".,;:!?)，。；：！？）])|((?:\/|[a-z]:[\\/])\S+\.(?:png|jpe?g|gif|webp)))(?=$|[\s.,;:!?)，。；：！？）])/gi

/** Finds the files that the user names in a message. */
export function splitFileNames(text: string): readonly TextPiece[] {
  const pieces: TextPiece[] = []
  let from = 0
  for (const match of text.matchAll(FILE_NAME)) {
    const [name, quoted, plain, picture] = match
    const path = quoted ?? plain ?? picture
    if (match.index > from) pieces.push({ text: text.slice(from, match.index) })
    pieces.push(path ? { text: name, path } : { text: name })
    from = match.index + name.length
  }
  if (from < text.length) pieces.push({ text: text.slice(from) })
  return pieces
}
