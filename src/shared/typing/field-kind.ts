import type { FocusSnapshot } from './focus-snapshot.ts'
import { wordsFor } from './private-words.ts'

/** Made when it is first needed, as that takes a while. */
let codeLabel: RegExp | undefined
const makeCodeLabel = () =>
  new RegExp(wordsFor('code', 'password', 'cardCode', 'card', 'account', 'identity', 'telephone', 'signIn'), 'iu')
/** "userId", "login_email", "otp-1", "cardNumber", "cc-exp". */
const CODE_ID =
  /(?<![a-z])(?:e?mail|user(?:name|id)?|login|account|acct|url|uri|link|address|otp|code|token|tel|(?:tele|cell)?phone|mobile|card|card(?:number|no|num)|cc(?:num)?|national id|cvc|cvv|iban|bic|ssn|passport|pin|jumin|rrn)(?:no)?\d*(?![a-z])/
/** A mail is more than its addresses. */
const PROSE_LABEL =
  /body|message|subject|comment|description|\bnotes?\b|search$|본문|메시지|내용|제목|댓글|설명|메모|本文|件名|説明|メモ|说明|說明|备注|備註|descripción|beschreibung|notiz|descrição|описани|заметк|mô tả|ghi chú|正文|主题|主旨|mensaje|asunto|nachricht|betreff|objet|corps|mensagem|assunto|сообщени|тема/i

/** "email-subject", "cardDescription" */
const PROSE_ID = /(?<![a-z])(?:body|subject|title|comment|description|notes?)(?![a-z])/

/**
 * Whether what is written there is an address, a user name, a code, or the number of a card, an account, a person or
 * a telephone: no words, whatever they look like, and nobody's business.
 */
export function isFieldForCodes({ controlName = '', controlId = '', textSource, text }: FocusSnapshot): boolean {
  // Editors are named after their documents.
  if (textSource !== 'value' || text.includes('\n') || PROSE_LABEL.test(controlName)) return false
  const id = controlId.replace(/([a-z])(?=[A-Z])/g, '$1 ').toLowerCase()
  codeLabel ??= makeCodeLabel()
  return codeLabel.test(controlName) || (CODE_ID.test(id) && !PROSE_ID.test(id))
}
