import { renderNodeToPng } from '../../../common/pictures/renderNodeToPng'
import { themeService } from '../../../common/theme/ThemeService'
import { type BrandImage, viewBoxOf } from '../../../common/theme/themeBrand'
import logo from '../../../icon.svg?inline'
import styles from './share.module.css'
import { inlineShareImages, takeSnapshot } from './shareSnapshot'

/** A message of the conversation as a picture, whole and in the colours of the page. */
export async function drawAnswer(message: HTMLElement): Promise<Blob> {
  const sheet = document.createElement('div')
  sheet.className = styles.sheet ?? ''
  sheet.inert = true
  document.body.append(sheet)
  try {
    const header = buildShareImageHeader(themeService.getCurrentTheme()?.brand?.logo ?? { src: logo })
    sheet.append(header)
    await inlineShareImages(header)
    await takeSnapshot(message, sheet)
    return await renderNodeToPng(sheet, { background: getComputedStyle(document.body).backgroundColor })
  } finally {
    sheet.remove()
  }
}

function buildShareImageHeader(logo: BrandImage): HTMLElement {
  const header = document.createElement('header')
  const image = document.createElement('img')
  image.src = logo.src
  image.style.setProperty('object-view-box', viewBoxOf(logo) ?? 'none')
  image.alt = ''
  image.className = styles.logo ?? ''
  header.append(image)
  return header
}
