/*
 * Words two kinds of trouble in the user's language. `dataGone` only builds a text for its caller
 * to show, while `askAboutHungWindow` opens the question itself and gives back the decision. The
 * windows with an open question are kept in `asked`, which all calls on the same object share.
 */
import type { AppWindow } from '../types'
import { type InLanguages, inLanguageOf } from './dialogWords'
import type { DesktopDialogs } from './types'

interface ShellMessages {
  /**
   * A function, because the folder's name has to go into the sentence itself.
   */
  readonly dataGone: (folder: string) => string
  readonly dataGoneDetail: string
  readonly hung: string
  readonly hungDetail: string
  readonly wait: string
  readonly loadAnew: string
}

const MESSAGES: InLanguages<ShellMessages> = {
  en: {
    dataGone: (folder) => `Marnu's data folder is gone: ${folder}`,
    dataGoneDetail:
      'Nothing that you do now can be kept, so Marnu ends. Put the folder back before the next start, or begin anew without it.',
    hung: 'The window does not answer.',
    hungDetail: 'You can wait for it, or load it anew. Agents at work go on in both cases.',
    wait: 'Wait',
    loadAnew: 'Load anew',
  },
  'zh-CN': {
    dataGone: (folder) => `Marnu 的数据文件夹不见了：${folder}`,
    dataGoneDetail: '现在所做的任何操作都无法保存，因此 Marnu 将退出。请在下次启动前放回该文件夹，或不带它重新开始。',
    hung: '窗口没有响应。',
    hungDetail: '你可以继续等待，也可以重新加载。两种情况下，正在工作的智能体都会继续。',
    wait: '等待',
    loadAnew: '重新加载',
  },
  'zh-TW': {
    dataGone: (folder) => `Marnu 的資料夾不見了：${folder}`,
    dataGoneDetail: '現在所做的任何操作都無法保存，因此 Marnu 將結束。請在下次啟動前放回該資料夾，或不帶它重新開始。',
    hung: '視窗沒有回應。',
    hungDetail: '你可以繼續等待，也可以重新載入。兩種情況下，正在工作的代理程式都會繼續。',
    wait: '等待',
    loadAnew: '重新載入',
  },
  ja: {
    dataGone: (folder) => `Marnu のデータフォルダーが見つかりません：${folder}`,
    dataGoneDetail:
      '今から行う操作は保存できないため、Marnu を終了します。次に起動する前にフォルダーを元に戻すか、そのまま新しく始めてください。',
    hung: 'ウィンドウが応答しません。',
    hungDetail: 'このまま待つことも、再読み込みすることもできます。どちらの場合も、作業中のエージェントは続行します。',
    wait: '待つ',
    loadAnew: '再読み込み',
  },
  ko: {
    dataGone: (folder) => `Marnu의 데이터 폴더가 없어졌습니다: ${folder}`,
    dataGoneDetail:
      '지금부터 하는 작업은 저장할 수 없으므로 Marnu를 종료합니다. 다음에 시작하기 전에 폴더를 되돌려 놓거나, 그대로 새로 시작하세요.',
    hung: '창이 응답하지 않습니다.',
    hungDetail: '기다리거나 다시 불러올 수 있습니다. 어느 쪽이든 작업 중인 에이전트는 계속됩니다.',
    wait: '기다리기',
    loadAnew: '다시 불러오기',
  },
}

/** What only the shell notices, and only the user can settle. Told in the language of the dialogs. */
export function createTroubles(dialogs: Pick<DesktopDialogs, 'showMessageBox' | 'getLocale'>) {
  // Looked up for each message, so a locale that becomes known or changes later is followed.
  const currentWords = () => inLanguageOf(dialogs.getLocale(), MESSAGES)
  // Kept by window, so a question about one window doesn't hold back a question about another.
  const asked = new Set<AppWindow>()
  return {
    dataGone(folder: string): string {
      const { dataGone, dataGoneDetail } = currentWords()
      return `${dataGone(folder)}\n\n${dataGoneDetail}`
    },
    /** True when the user wants the page to begin anew. One question at a time, and only until the window answers. */
    async askAboutHungWindow(window: AppWindow): Promise<boolean> {
      // A repeated call while the question is open gets false at once, the same as waiting, and
      // opens no second box.
      if (asked.has(window)) return false
      asked.add(window)
      // Any of the three events makes the question pointless: the window answers again, its page
      // has crashed, or it is closed. The signal passes this on to the open box.
      const settled = new AbortController()
      const stops = (['responsive', 'crashed', 'closed'] as const).map((event) =>
        window.on(event, () => settled.abort()),
      )
      try {
        const { hung, hungDetail, wait, loadAnew } = currentWords()
        // The order carries meaning: the answer is an index into this list. Only 1 loads the page
        // anew, and `cancelId` 0 makes dismissing the box the same as waiting.
        const buttons = [wait, loadAnew]
        const box = { type: 'warning', message: hung, detail: hungDetail, buttons, cancelId: 0 } as const
        return (await dialogs.showMessageBox({ ...box, signal: settled.signal })) === 1
      } finally {
        // Done on failure too. Otherwise the listeners would pile up on the window, and its place
        // in `asked` would block each later question about it.
        for (const stop of stops) stop()
        asked.delete(window)
      }
    },
  }
}
