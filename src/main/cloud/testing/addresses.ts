import type { Realm, Routes } from './state'

const SERVICES = [
  'authApiBaseUrl',
  'oauthBrokerApiBaseUrl',
  'modelAccessApiBaseUrl',
  'deviceLinkApiBaseUrl',
  'voiceApiBaseUrl',
  'ossApiBaseUrl',
]

/** Where the services of a realm are: all of them here. What tests set in `endpoints` holds over that. */
export function addressRoutes(urls: Readonly<Partial<Record<Realm, string>>>) {
  const endpoints: Record<string, string> = {}
  const routes: Routes = {
    'GET /endpoint.json': ({ realm }) => ({
      body: {
        region: realm,
        endpoints: {
          ...Object.fromEntries(SERVICES.map((key) => [key, urls[realm]])),
          heartbeatUrl: `${urls[realm]}/heartbeat`,
          ...endpoints,
        },
      },
    }),
  }
  return { routes, endpoints }
}
