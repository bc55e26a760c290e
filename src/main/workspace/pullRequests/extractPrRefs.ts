/**
 * Finds the GitHub pull requests named in free text and gives each one normal address, which also
 * serves as the key against duplicates.
 */
export interface PullRequestRef {
  /** Lower case, like `repo`. */
  readonly owner: string
  readonly repo: string
  readonly prNumber: number
  readonly url: string
}

/**
 * The lookahead refuses `/pull/1x` but lets `/pull/7/files` and `/pull/7.` through.
 */
const ADDRESS = /https?:\/\/(?:www\.)?github\.com\/([a-z\d](?:[a-z\d-]{0,38}))\/([\w.-]{1,100})\/pull\/(\d+)(?![\w-])/gi

/** The pull requests whose web addresses the text holds, each once. */
export function extractPrRefs(text: string): readonly PullRequestRef[] {
  const found = new Map<string, PullRequestRef>()
  for (const [, givenOwner = '', givenRepo = '', digits] of text.matchAll(ADDRESS)) {
    const owner = givenOwner.toLowerCase()
    const repo = givenRepo.toLowerCase().replace(/\.git$/, '')
    const prNumber = Number(digits)
    const url = `https://github.com/${owner}/${repo}/pull/${prNumber}`
    // Zero and numbers too large to be held exactly are dropped.
    if (Number.isSafeInteger(prNumber) && prNumber > 0 && !found.has(url))
      found.set(url, { owner, repo, prNumber, url })
  }
  return [...found.values()]
}
