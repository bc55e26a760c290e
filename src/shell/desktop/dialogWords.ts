/*
 * Keeps the fixed texts of the dialogs' controls in five languages and picks one set by locale
 * tag. dialogWords hands its table to inLanguageOf, which turns the tag into one of the known
 * locales and takes the default language when no match comes back. That lookup is exported on its
 * own, so that other tables of texts can follow the same rule. Nothing is remembered between
 * calls: a caller that wants to follow a change of language has to ask again.
 */
import { matchSystemLocale } from '@marnu/maker-shared/locales'
import { DEFAULT_LOCALE, type Locale } from '@marnu/maker-shared/texts/languages'

/** The words of the file dialog's own controls. */
export interface DialogWords {
  /**
   * Also the title of a file dialog that was given none, as are "choose" for folders and "save"
   * for saving.
   */
  readonly open: string
  readonly choose: string
  readonly save: string
  readonly cancel: string
  /**
   * Labels the single button of a message box that names no buttons, hence "OK" and not "Close".
   */
  readonly close: string
  readonly up: string
  readonly folder: string
  readonly content: string
  readonly name: string
  readonly fileType: string
  readonly hidden: string
  readonly newFolder: string
  readonly create: string
  readonly exists: string
  readonly replace: string
  readonly cut: string
}

const WORDS: InLanguages<DialogWords> = {
  en: {
    open: 'Open',
    choose: 'Choose folder',
    save: 'Save',
    cancel: 'Cancel',
    close: 'OK',
    up: 'Parent folder',
    folder: 'Folder',
    content: 'Content',
    name: 'Name',
    fileType: 'File type',
    hidden: 'Hidden files',
    newFolder: 'New folder',
    create: 'Create',
    exists: 'A file with this name already exists.',
    replace: 'Replace',
    cut: 'This folder has more entries than can be shown.',
  },
  'zh-CN': {
    open: '打开',
    choose: '选择文件夹',
    save: '保存',
    cancel: '取消',
    close: '确定',
    up: '上级文件夹',
    folder: '文件夹',
    content: '内容',
    name: '名称',
    fileType: '文件类型',
    hidden: '隐藏文件',
    newFolder: '新建文件夹',
    create: '创建',
    exists: '已存在同名文件。',
    replace: '替换',
    cut: '此文件夹中的项目过多，无法全部显示。',
  },
  'zh-TW': {
    open: '開啟',
    choose: '選擇資料夾',
    save: '儲存',
    cancel: '取消',
    close: '確定',
    up: '上層資料夾',
    folder: '資料夾',
    content: '內容',
    name: '名稱',
    fileType: '檔案類型',
    hidden: '隱藏檔案',
    newFolder: '新增資料夾',
    create: '建立',
    exists: '已有同名的檔案。',
    replace: '取代',
    cut: '此資料夾的項目過多，無法全部顯示。',
  },
  ja: {
    open: '開く',
    choose: 'フォルダーを選択',
    save: '保存',
    cancel: 'キャンセル',
    close: 'OK',
    up: '上のフォルダー',
    folder: 'フォルダー',
    content: '内容',
    name: '名前',
    fileType: 'ファイルの種類',
    hidden: '隠しファイル',
    newFolder: '新しいフォルダー',
    create: '作成',
    exists: '同じ名前のファイルが既にあります。',
    replace: '置き換える',
    cut: '項目が多すぎるため、一部のみ表示しています。',
  },
  ko: {
    open: '열기',
    choose: '폴더 선택',
    save: '저장',
    cancel: '취소',
    close: '확인',
    up: '상위 폴더',
    folder: '폴더',
    content: '내용',
    name: '이름',
    fileType: '파일 형식',
    hidden: '숨김 파일',
    newFolder: '새 폴더',
    create: '만들기',
    exists: '같은 이름의 파일이 이미 있습니다.',
    replace: '바꾸기',
    cut: '항목이 너무 많아 일부만 표시합니다.',
  },
}

/**
 * inLanguageOf is a const further down. That works because it is read when this is called, not
 * while the module loads.
 */
export const dialogWords = (locale: string): DialogWords => inLanguageOf(locale, WORDS)

/**
 * Record over Locale demands an entry for each language, so a lookup by Locale finds a text, and a
 * table that lacks one doesn't compile.
 */
export type InLanguages<T> = Readonly<Record<Locale, T>>

/** The texts for a locale, or the English ones. */
export const inLanguageOf = <T>(locale: string, texts: InLanguages<T>): T =>
  texts[matchSystemLocale(locale) ?? DEFAULT_LOCALE]
