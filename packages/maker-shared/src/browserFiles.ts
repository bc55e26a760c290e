/** Whether every browser shows such a file by itself. */
export const canBrowserShow = (path: string): boolean =>
  /\.(?:html?|xhtml|svg|pdf|xml|json|txt|png|jpe?g|gif|webp|avif|bmp|ico|mp4|webm|mp3|wav)$/i.test(path)
