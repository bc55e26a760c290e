import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const openApp = sharedApp()

test('a page beside the conversation is opened, written in and gone through', async () => {
  const site = http.createServer((request, response) => {
    response.setHeader('content-type', 'text/html')
    const name = new URL(request.url ?? '/', 'http://site').searchParams.get('name')
    response.end(
      name === null
        ? // It has its name once it can be written in.
          `<body onload="document.title = 'Who are you?'"><form><input name="name" style="width:90%;height:60px;font-size:40px"></form>`
        : `<title>Hello ${name}</title><h1>Hello ${name}</h1>`,
    )
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const address = `127.0.0.1:${(site.address() as AddressInfo).port}`
  const app = await openApp()
  const { page } = app
  const model = await modelServer([])
  await openSession(app, model, ownFolder(app))
  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Browser' }).click()
  await page.getByRole('textbox', { name: 'Address' }).fill(address)
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Who are you?' }).waitFor()
  const view = page.getByRole('application')
  await view.click({ position: { x: 60, y: 40 } })
  await page.keyboard.type('Ada')
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Hello Ada' }).waitFor()
  await page.screenshot({ path: '/tmp/browser.png' })
  await page.getByRole('button', { name: 'Back' }).last().click()
  await page.getByRole('tab', { name: 'Who are you?' }).waitFor()
  await until('the address', async () =>
    (await page.getByRole('textbox', { name: 'Address' }).inputValue()).startsWith(`http://${address}/`),
  )
  expect(await page.getByRole('tab', { name: 'Hello Ada' }).count()).toBe(0)
  await model.close()
  site.close()
})
