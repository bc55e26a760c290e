const MAX_NAME = 60

/** A place in the project, named by what the plan is about. */
export function suggestPlanFile(workingDir: string, plan: string): string {
  const title = /^#+\s+(.+)$/m.exec(plan)?.[1] ?? ''
  const words = title.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '-')
  const name = [...words].slice(0, MAX_NAME).join('').replace(/^-|-$/g, '')
  const separator = workingDir.includes('\\') ? '\\' : '/'
  return `${workingDir}${separator}${name || 'plan'}.md`
}
