import type { FocusSnapshot } from './focus-snapshot.ts'

/** As labels say it, in the languages of the interface. */
const CODE_LABEL = new RegExp(
  [
    'e-?mail|메일|メール|邮箱|邮件|郵件|信箱|correo|courriel|почт|อีเมล|thư điện tử',
    'user ?(?:name|id)|login|log-?in|sign-?in|아이디|사용자 ?(?:이름|명|id)|ユーザー(?:名|id)|用户名|使用者名稱|benutzer|usuario|usuário|utilisateur|identifiant|логин|имя пользователя|ชื่อผู้ใช้|tên đăng nhập|tên người dùng',
    'address|adress|주소|アドレス|地址|dirección|endereço|адрес|ที่อยู่|địa chỉ|\\burl\\b|\\blink|링크|リンク|链接|連結|enlace|lien|ссылк|ลิงก์|liên kết',
    '\\bcode\\b|\\botp\\b|코드|인증 ?번호|コード|验证码|驗證碼|código|\\bкод\\b|รหัส|\\bmã\\b',
  ].join('|'),
  'i',
)
/** "userId", "login_email", "otp-1". */
const CODE_ID = /(?<![a-z])(?:e?mail|user(?:name|id)?|login|account|url|uri|link|address|otp|code|token|tel)(?![a-z])/
/** A mail is more than its addresses. */
const PROSE_LABEL =
  /body|message|subject|comment|search$|본문|메시지|내용|제목|댓글|本文|件名|正文|主题|主旨|mensaje|asunto|nachricht|betreff|objet|corps|mensagem|assunto|сообщени|тема/i

/** Whether what is written there is an e-mail address, a link, a user name or a code: no words, whatever they look like. */
export function isFieldForCodes({ controlName = '', controlId = '', textSource, text }: FocusSnapshot): boolean {
  // Editors are named after their documents.
  if (textSource !== 'value' || text.includes('\n') || PROSE_LABEL.test(controlName)) return false
  const id = controlId.replace(/([a-z])(?=[A-Z])/g, '$1 ').toLowerCase()
  return CODE_LABEL.test(controlName) || CODE_ID.test(id)
}
