export { extractReviewPdfTextInChild, inspectPdfPagesInChild } from './pdfProcess'
export * from './pdfProtocol'
