import fs from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'
import { DIAGRAM_VIEWER_PREFIX } from '@marnu/maker-shared/channels'
import type { Shell } from '../../../shell/types'

/**
 * The page that draws diagrams of draw.io. They come from any project, and the viewer is not made for hostile ones: so it
 * lives in an origin of its own, reaches neither network nor app, and hears only the diagram.
 */
const POLICY = [
  'sandbox allow-scripts',
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  'img-src data:',
  'font-src data:',
  "frame-ancestors 'self'",
].join('; ')

const STYLES = `
  html, body { height: 100%; margin: 0; overflow: hidden; background: #fff; }
`

/** The viewer remembers what the reader has folded; here there is nowhere to keep it. */
const BEFORE = `
  Object.defineProperty(window, 'localStorage', { value: null })
  window.onDrawioViewerLoad = () => {}
`

const AFTER = `
  const tell = (problem) => parent.postMessage({ problem }, '*')
  addEventListener('message', ({ source, data }) => {
    if (source !== parent) return
    try {
      if (typeof GraphViewer === 'undefined') throw new Error('drawio viewer loaded but GraphViewer is undefined')
      const diagram = mxUtils.parseXml(data.source).documentElement
      if (!diagram || diagram.querySelector('parsererror')) throw new Error('this is no diagram')
      const place = document.createElement('div')
      place.style = 'width: 100%; height: 100%'
      document.body.replaceChildren(place)
      new GraphViewer(place, diagram, { nav: true, resize: false, center: true, 'auto-fit': true, lightbox: false, highlight: '#3572b0', toolbar: 'pages zoom layers', 'toolbar-nohide': true })
      tell(place.querySelector('svg') ? null : 'the diagram is empty')
    } catch (error) {
      tell(String(error && error.message))
    }
  })
`

export function serveDiagramViewer({ bridge, paths }: Pick<Shell, 'bridge' | 'paths'>): () => void {
  const file = path.join(paths.resources, 'diagramViewer/viewer-static.min.js.gz')
  return bridge.serve(DIAGRAM_VIEWER_PREFIX, async () => {
    const viewer = await promisify(gunzip)(await fs.readFile(file))
    const scripts = [BEFORE, viewer.toString('utf8'), AFTER].map((script) => `<script>${script}</script>`)
    const page = `<!doctype html><meta charset="utf-8"><style>${STYLES}</style><body>${scripts.join('')}`
    return {
      headers: {
        'content-type': 'text/html; charset=utf-8',
        'content-security-policy': POLICY,
        'cache-control': 'no-cache',
      },
      body: Buffer.from(page),
    }
  })
}
