import { Store } from '../ui/Store'

class ProviderLinkStore extends Store<string | null> {
  readonly offer = (link: string): void => this.replace(link)
  readonly take = (): void => this.replace(null)
}

/**
 * A link with the configuration of a provider that the user has opened outside the app. It may hold a key, so it is in no
 * address and no storage. The settings ask what to do with it.
 */
export const providerLinks = new ProviderLinkStore(null)

/** The same for a link by which somebody shares a provider. */
export const shareLinks = new ProviderLinkStore(null)
