/** The xAI API, whose tools and inputs follow stricter rules. */
export function isXaiAddress(address: string): boolean {
  const host = URL.canParse(address) ? new URL(address).hostname : ''
  return host === 'api.x.ai' || host.endsWith('.api.x.ai')
}
