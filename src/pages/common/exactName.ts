/** Tells whether a query is the very name of a file, perhaps behind parts of its folders: "user.ts", "src user.ts". */
export function createNameTest(query: string): (path: string) => boolean {
  const words = query.split(/\s+/).filter(Boolean)
  const name = words.pop()
  const folders = words.map((word) => word.toLowerCase())
  return (path) =>
    name !== undefined &&
    `/${path}`.endsWith(`/${name}`) &&
    folders.every((folder) => path.toLowerCase().includes(folder))
}
