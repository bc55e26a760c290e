import { renderNodeToPng } from '../../../common/pictures/renderNodeToPng'
import logo from '../../../icon.svg?inline'
import styles from './share.module.css'
import { takeSnapshot } from './snapshot'

/** A message of the conversation as a picture, whole and in the colours of the page. */
export async function drawAnswer(message: HTMLElement): Promise<Blob> {
  const sheet = document.createElement('div')
  sheet.className = styles.sheet ?? ''
  sheet.inert = true
  document.body.append(sheet)
  try {
    sheet.append(buildShareImageHeader(logo))
    await takeSnapshot(message, sheet)
    return await renderNodeToPng(sheet, { background: getComputedStyle(document.body).backgroundColor })
  } finally {
    sheet.remove()
  }
}

function buildShareImageHeader(logoSrc: string): HTMLElement {
  const header = document.createElement('header')
  const image = document.createElement('img')
  image.src = logoSrc
  image.alt = ''
  image.className = styles.logo ?? ''
  header.append(image)
  return header
}
