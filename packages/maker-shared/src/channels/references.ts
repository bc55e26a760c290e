import { forDevices, request } from './define'

export interface AtContextCatalogRequest {
  readonly sessionId?: string
  readonly workingDir?: string
  readonly query?: string
  readonly limit?: number
}

export interface AtBrowserTab {
  readonly tabId: string
  readonly title: string
  readonly url: string
}

export interface AtDesktopWindow {
  readonly windowId: number
  readonly pid: number
  readonly appName: string
  readonly title: string
}

export interface AtContextCatalog {
  readonly browserTabs: readonly AtBrowserTab[]
  readonly desktopWindows: readonly AtDesktopWindow[]
}

/** What a message can name with "@": sessions, answers, files of the conversation; pages and windows that are open. */
export const referenceChannels = {
  maker: {
    atContext: request<(asked: AtContextCatalogRequest) => AtContextCatalog>('maker:at-context:list', forDevices),
  },
}
