/*
 * Reads placeholder values out of an address that the user typed and writes them into the other
 * templates of a preset. providerEndpointBindings does the reading, bindProviderEndpoint the
 * writing, and both try the special families before the general placeholders. The two functions
 * for presets join these steps. If a typed address doesn't fit its template, a preset's other
 * addresses are moved from the old origin to the new one by rebaseAddress.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ModelRoute, PresetRuntime, ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { parseProviderUrl, parseUrl, withoutTrailingSlashes } from './addresses'

// A preset's address can be a template: with named placeholders, or one of three families whose rules are known.

/** Stands for a whole endpoint that the user names. */
const SELF_HOSTED_TEMPLATE = '{endpoint}'

const VERTEX_HOST = 'aiplatform.googleapis.com'
const VERTEX_TEMPLATE = `https://{location}-${VERTEX_HOST}`
/**
 * Fits an empty path, '/v1', '/v1beta1/' and
 * '/v1/projects/p/locations/us-central1/endpoints/openapi', but not '/v2' or a path that stops
 * after the project.
 */
const VERTEX_PATH = /^\/(?:v1(?:beta1)?(?:\/projects\/[^/]+\/locations\/[^/]+(?:\/endpoints\/openapi)?)?\/?)?$/
const VERTEX_MULTI_REGION = /^(?:us|eu)$/
const VERTEX_REGION = /^[a-z]+-[a-z]+\d+$/

const AZURE_SUFFIXES = ['openai.azure.com', 'cognitiveservices.azure.com']
/**
 * The groups hold the host suffix and the path, which serve as defaults when the typed address
 * names no others.
 */
const AZURE_TEMPLATE = /^https:\/\/\{resource\}\.([a-z.]+)(\/openai(?:\/v1)?)\/?$/
/**
 * One DNS label: 1 to 63 characters, with no hyphen at either end. Dots don't fit, so a deeper
 * subdomain is no resource.
 */
const AZURE_RESOURCE = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/

/**
 * Meant for split and replace, which start at the beginning each time. With test or exec, the g
 * flag would carry a position over from one call to the next.
 */
const PLACEHOLDER = /\{(\w+)\}/g

export type EndpointBindings = Readonly<Record<string, string>>

/** The Vertex location that an official address names. */
function recognizeVertexLocation(address: string): string | undefined {
  const url = parseHttpsEndpoint(address)
  if (!url || !VERTEX_PATH.test(url.pathname)) return undefined
  if (url.hostname === VERTEX_HOST) return 'global'
  const multiRegion = /^aiplatform\.(us|eu)\.rep\.googleapis\.com$/.exec(url.hostname)?.[1]
  if (multiRegion) return multiRegion
  // The extra 1 removes the hyphen: 'us-central1-' before the host gives 'us-central1'. An empty
  // location fails all tests below.
  const location = url.hostname.endsWith(`-${VERTEX_HOST}`) ? url.hostname.slice(0, -VERTEX_HOST.length - 1) : ''
  return location === 'global' || VERTEX_MULTI_REGION.test(location) || VERTEX_REGION.test(location)
    ? location
    : undefined
}

function vertexOrigin(location: string): string {
  if (location === 'global') return `https://${VERTEX_HOST}`
  // Multi-regions have a host of their own. An address with 'eu-' before the usual host is also
  // read as 'eu', but is written in this form.
  if (VERTEX_MULTI_REGION.test(location)) return `https://aiplatform.${location}.rep.googleapis.com`
  return `https://${location}-${VERTEX_HOST}`
}

interface AzureBinding {
  readonly resource: string
  readonly host: string
  readonly path: string
}

function recognizeAzureBinding(address: string): AzureBinding | undefined {
  const url = parseHttpsEndpoint(address)
  // The dot before the suffix demands a label in front of it, so the bare suffix is no match.
  const host = AZURE_SUFFIXES.find((suffix) => url?.hostname.endsWith(`.${suffix}`))
  if (!url || !host) return undefined
  const resource = url.hostname.slice(0, -host.length - 1)
  const path = withoutTrailingSlashes(url.pathname)
  return AZURE_RESOURCE.test(resource) && /^\/openai(?:\/v1)?$/.test(path) ? { resource, host, path } : undefined
}

function parseHttpsEndpoint(address: string): URL | null {
  const url = parseProviderUrl(address)
  return url?.protocol === 'https:' && !url.search && !url.hash ? url : null
}

/** The values of a template's placeholders in an address; nothing when the address doesn't fit. */
function genericBindings(template: string, address: string): EndpointBindings | undefined {
  // Here an empty object means that the address fits and there is nothing to bind, while undefined
  // means that it doesn't fit. Callers rely on the difference.
  if (!template.includes('{')) {
    return withoutTrailingSlashes(template) === withoutTrailingSlashes(address) ? {} : undefined
  }
  const names: string[] = []
  const pattern = withoutTrailingSlashes(template)
    .split(PLACEHOLDER)
    .map((part, index) => {
      if (index % 2 === 0) return part.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
      names.push(part)
      // Neither a dot nor a slash fits, so a value can't reach beyond its host label or path
      // segment.
      return '([A-Za-z0-9_-]+)'
    })
    .join('')
  const match = new RegExp(`^${pattern}/?$`).exec(address)
  if (!match) return undefined
  const bindings: Record<string, string> = {}
  for (const [index, name] of names.entries()) {
    const value = match[index + 1] ?? ''
    // A placeholder that appears twice must have the same value in both places.
    if (Object.hasOwn(bindings, name) && bindings[name] !== value) return undefined
    bindings[name] = value
  }
  return bindings
}

export function providerEndpointBindings(template: string, address: string): EndpointBindings | undefined {
  // This has to come before the general case, whose values can't contain the colon and slashes of
  // a whole address.
  if (isSelfHosted(template)) {
    const endpoint = selfHostedEndpoint(address)
    return endpoint === undefined ? undefined : { endpoint }
  }
  if (template.startsWith(VERTEX_TEMPLATE)) {
    const location = recognizeVertexLocation(address)
    return location === undefined ? undefined : { location }
  }
  if (AZURE_TEMPLATE.test(template)) {
    const azure = recognizeAzureBinding(address)
    return azure && { resource: azure.resource }
  }
  return genericBindings(template, address)
}

const isSelfHosted = (template: string) =>
  template === SELF_HOSTED_TEMPLATE || template.startsWith(`${SELF_HOSTED_TEMPLATE}/`)

/** A server's root is not yet its API. */
function selfHostedEndpoint(address: string): string | undefined {
  // Braces mean that a placeholder is still unfilled, so this is not yet an address.
  const url = /[{}]/.test(address) ? null : parseUrl(address.trim())
  if (!url || url.search || url.hash) return undefined
  const path = withoutTrailingSlashes(url.pathname)
  // An empty path becomes '/v1' and '/api' becomes '/api/v1', while '/api/v3/' only loses its
  // slash.
  const complete = /(?:\/v\d+|\/backend-api\/codex)$/i.test(path)
  return `${url.protocol}//${credentialsOf(url)}${url.host}${path}${complete ? '' : '/v1'}`
}

/** They stay, so that whoever checks the address sees and refuses them. */
const credentialsOf = ({ username, password }: URL) =>
  username || password ? `${username}${password ? `:${password}` : ''}@` : ''

function bindProviderEndpoint(template: string, bindings: EndpointBindings, typedAddress: string): string {
  const { endpoint, location, resource } = bindings
  // What follows the placeholder is appended: an endpoint ending in '/v1' turns
  // '{endpoint}/models' into '/v1/models' on that server.
  if (endpoint !== undefined && isSelfHosted(template)) return endpoint + template.slice(SELF_HOSTED_TEMPLATE.length)
  if (location !== undefined && template.startsWith(VERTEX_TEMPLATE)) {
    return fill(vertexOrigin(location) + template.slice(VERTEX_TEMPLATE.length), bindings)
  }
  const shape = AZURE_TEMPLATE.exec(template)
  if (resource !== undefined && shape) {
    const typed = recognizeAzureBinding(typedAddress)
    // The typed host suffix and path win over the template's, so a resource on the other Azure
    // suffix isn't moved to the one in the preset.
    return `https://${resource}.${typed?.host ?? shape[1]}${typed?.path ?? shape[2]}`
  }
  return fill(template, bindings)
}

/** A placeholder without a value stays as it is written. */
const fill = (template: string, bindings: EndpointBindings) =>
  template.replace(PLACEHOLDER, (whole, name: string) =>
    Object.hasOwn(bindings, name) ? (bindings[name] ?? '') : whole,
  )

/** The preset's runtime with every address bound to what the user typed. Another server takes the other addresses along. */
export function bindProviderPresetRuntime(runtime: PresetRuntime, typedAddress: string): PresetRuntime {
  const found = providerEndpointBindings(runtime.baseUrl, typedAddress)
  // Every address of the runtime goes through this one choice, so that model routes and discovery
  // end up on the same server as the base address.
  const bind = (template: string) =>
    found ? bindProviderEndpoint(template, found, typedAddress) : rebaseAddress(template, runtime.baseUrl, typedAddress)
  return {
    ...runtime,
    baseUrl: found ? bind(runtime.baseUrl) : typedAddress,
    ...(runtime.modelsUrl === undefined ? {} : { modelsUrl: bind(runtime.modelsUrl) }),
    ...(runtime.models && {
      models: runtime.models.map((model) =>
        model.route ? { ...model, route: { ...model.route, baseUrl: bind(model.route.baseUrl) } } : model,
      ),
    }),
    ...(runtime.modelDiscovery && {
      modelDiscovery: runtime.modelDiscovery.map((source) => ({
        ...source,
        baseUrl: bind(source.baseUrl),
        ...(source.modelsUrl === undefined ? {} : { modelsUrl: bind(source.modelsUrl) }),
      })),
    }),
  }
}

/** One address typed for one agent serves the others as far as their templates allow. */
export function resolveRuntimeBaseUrl(
  preset: Pick<ProviderPreset, 'runtimes'>,
  agent: AgentKind,
  typed: Readonly<Partial<Record<AgentKind, string>>>,
): string {
  const runtime = preset.runtimes[agent]
  if (!runtime) return ''
  if (!runtime.baseUrlEditable) return runtime.baseUrl
  const own = typed[agent]
  // An empty text counts as typed. Whoever clears the field gets an empty address and not one
  // derived from another agent.
  if (own !== undefined) return own.trim()
  // The first other agent whose address can be used decides, in the key order of typed.
  for (const [other, text = ''] of Object.entries(typed) as [AgentKind, string | undefined][]) {
    const address = text.trim()
    const template = preset.runtimes[other]?.baseUrl
    if (!address || template === undefined) continue
    if (template === runtime.baseUrl) return address
    // A template without placeholders has no values to pass on, so it is skipped.
    const bindings = template.includes('{') ? providerEndpointBindings(template, address) : undefined
    if (bindings) return bindProviderEndpoint(runtime.baseUrl, bindings, address)
  }
  return runtime.baseUrl
}

/** Moves the models' own addresses along with the provider's; those on another origin stay. */
export function rebaseModelRoutes<T extends { readonly route?: ModelRoute }>(
  models: readonly T[],
  oldBaseUrl: string,
  newBaseUrl: string,
): readonly T[] {
  return models.map((model) => {
    if (!model.route) return model
    const baseUrl = rebaseAddress(model.route.baseUrl, oldBaseUrl, newBaseUrl)
    // An unmoved model stays the same object.
    return baseUrl === model.route.baseUrl ? model : { ...model, route: { ...model.route, baseUrl } }
  })
}

/** An address on the provider's server after that has moved. */
export function rebaseAddress(address: string, oldBaseUrl: string, newBaseUrl: string): string {
  const from = parseProviderUrl(oldBaseUrl)
  const to = parseProviderUrl(newBaseUrl)
  const url = parseUrl(address)
  // An unreadable address, an unchanged base or another origin leaves the address as it is.
  if (!from || !to || from.href === to.href || url?.origin !== from.origin) return address
  // The base address itself becomes the newly typed text. Any other address changes only its
  // origin: '/v1/models' keeps that path even if the new base path is '/api'.
  return sameAddress(url, from) ? newBaseUrl.trim() : `${to.origin}${url.pathname}${url.search}${url.hash}`
}

const sameAddress = (a: URL, b: URL) =>
  withoutTrailingSlashes(a.pathname) === withoutTrailingSlashes(b.pathname) &&
  a.search === b.search &&
  a.hash === b.hash
