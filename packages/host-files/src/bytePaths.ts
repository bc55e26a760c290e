/** The place of a name in a folder. Not every file system insists on text, so the bytes of the names stay what they are. */
export const joinBytes = (folder: string | Buffer, name: string | Uint8Array): Buffer =>
  Buffer.concat([Buffer.from(folder), Buffer.from('/'), Buffer.from(name)])
