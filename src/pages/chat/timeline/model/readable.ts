/** "create_issue" is "create issue". */
export function readable(name: string): string {
  return name.replace(/[_-]+/g, ' ').trim()
}
