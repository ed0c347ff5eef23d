import type { FocusSnapshot } from './focus-snapshot.ts'

/** A word of its own: only Latin letters have borders for "\b". */
const word = (...words: string[]) => `(?<!\\p{L})(?:${words.join('|')})(?!\\p{L})`

/** Also "Bestätigungscode". */
const CODES = [
  `code(?!\\p{L})|${word('otp', 'pin', 'tan', 'код', 'mã')}|코드|인증|일회용|コード|認証|验证|驗證|动态码|código|รหัส`,
  'one.time|verification|vérification|verificación|verificação|подтверждени|ยืนยัน|xác (?:minh|nhận|thực)',
  // Passwords, which a field may show
  `pass(?:word|code|wort)|passphrase|${word('(?<!palabras? )clave')}|비밀 ?번호|비번|암호(?!화)|パスワード|暗証番号|密码|密碼|口令|安全[码碼]|kennwort|contraseña|mot de passe|senha|парол[ья]|mật khẩu`,
].join('|')

/** The papers and numbers that tell one person from all others. */
export const IDENTITY = `${word('social security', 'ssn', 'passport', 'national id', 'id (?:number|card|no)', 'identity (?:number|card|document)', 'tax (?:id|number)', '(?:driver.?s? |driving )?licen[sc]e number', 'driver.?s? licen[sc]e', 'national insurance', 'dni', 'cédula', 'nie', 'nif', 'cpf', 'cnpj', 'rg', 'инн', 'снилс', 'cccd', 'cmnd')}|주민 ?(?:등록)? ?번호|등록 ?번호|여권|면허 ?번호|マイナンバー|個人番号|パスポート|旅券|免許証|身份证|身分證|护照|護照|pasaporte|seguridad social|sécurité sociale|passeport|pièce d.identité|ausweis|reisepass|steuer-?(?:id|nummer|nr)|versicherungsnummer|passaporte|(?:documento|número) de identidad|identidade|паспорт|หนังสือเดินทาง|ประจำตัว|căn cước|chứng minh|hộ chiếu|mã số thuế`
/** As labels say it, in the languages of the interface. */
const NUMBERS = [
  // Cards
  `${word('card (?:number|no)', '(?:credit|debit|bank|payment) card', 'cvc2?', 'cvv2?')}|카드 ?(?:번호|비밀)|(?:신용|체크) ?카드|カード番号|クレジットカード|卡号|卡號|信用卡|银行卡|金融卡|número de (?:la )?tarjeta|tarjeta de (?:crédito|débito)|carte (?:de (?:crédit|débit|paiement)|bancaire|bleue)|(?:numéro|n°) de (?:la )?carte|cryptogramme|kartennummer|karten-?nr|kreditkarte|prüf(?:nummer|ziffer)|número do cartão|cartão de (?:crédito|débito)|номер карты|банковск\\p{L}+ карт|เลขบัตร|บัตร(?:เครดิต|เดบิต|ประชาชน)|số thẻ|thẻ (?:tín dụng|ghi nợ|ngân hàng)`,
  // Accounts
  `${word('account(?: (?:number|no|id))?[ *:]*$', 'account (?:number|no|id)', 'bank account', 'sort code', 'routing number', 'iban', 'bic', 'blz', 'clabe')}|계좌|통장|口座|账号|账户|帳號|帳戶|número d[ea] (?:la )?(?:cuenta|conta)|cuenta (?:bancaria|corriente)|conta (?:bancária|corrente)|(?:numéro|n°) de compte|compte bancaire|konto(?:nummer|-?nr|verbindung)|bankleitzahl|номер сч[её]та|расч[её]тный сч[её]т|(?:เลข|ชื่อ)[\\p{L}\\p{M}]*บัญชี|tài khoản`,
  IDENTITY,
  // Telephones
  `${word('(?:tele|cell|mobile )?phone(?: (?:number|no))?', 'tel', 'mobile(?: (?:number|no))?[ *:]*$', 'móvil', 'celular')}|전화|휴대폰|핸드폰|휴대 ?전화|電話|携帯|电话|手机|手機|teléfono|téléphone|(?:numéro|n°) de (?:portable|mobile)|telefon|(?:handy|mobil|ruf)nummer|телефон|โทรศัพท์|เบอร์|điện thoại`,
].join('|')
const NAMES = [
  // Addresses and links
  'e-?mail|메일|メール|邮箱|邮件|郵件|信箱|correo|courriel|почт|อีเมล|thư điện tử',
  'address|adress|주소|アドレス|地址|dirección|endereço|адрес|ที่อยู่|địa chỉ|\\burl\\b|\\blink|링크|リンク|链接|連結|enlace|lien|ссылк|ลิงก์|liên kết',
  // User names
  '(?:user|member|customer) ?(?:name|id|number)|login|log-?in|sign-?in|아이디|사용자 ?(?:이름|명|id)|회원 ?번호|(?:ユーザー|ログイン)(?:名|id)|会員番号|用户名|登录名|使用者名稱|benutzer|anmeldename|usuario|usuário|utilisateur|identifiant|логин|имя пользователя|ชื่อผู้ใช้|tên đăng nhập|tên người dùng',
].join('|')
const CODE_LABEL = new RegExp(`${CODES}|${NUMBERS}|${NAMES}`, 'iu')
/** "userId", "login_email", "otp-1", "cardNumber", "cc-exp". */
const CODE_ID =
  /(?<![a-z])(?:e?mail|user(?:name|id)?|login|account|acct|url|uri|link|address|otp|code|token|tel|(?:tele|cell)?phone|mobile|card|card(?:number|no|num)|cc(?:num)?|national id|cvc|cvv|iban|bic|ssn|passport|pin|jumin|rrn)(?:no)?\d*(?![a-z])/
/** A mail is more than its addresses. */
const PROSE_LABEL =
  /body|message|subject|comment|description|\bnotes?\b|search$|본문|메시지|내용|제목|댓글|설명|메모|本文|件名|説明|メモ|说明|說明|备注|備註|descripción|beschreibung|notiz|descrição|описани|заметк|mô tả|ghi chú|正文|主题|主旨|mensaje|asunto|nachricht|betreff|objet|corps|mensagem|assunto|сообщени|тема/i

/** What a number beside these words is. */
export const CODE_WORD = new RegExp(CODES, 'iu')
export const PRIVATE_NUMBER_WORD = new RegExp(NUMBERS, 'iu')

/**
 * Whether what is written there is an address, a user name, a code, or the number of a card, an account, a person or
 * a telephone: no words, whatever they look like, and nobody's business.
 */
export function isFieldForCodes({ controlName = '', controlId = '', textSource, text }: FocusSnapshot): boolean {
  // Editors are named after their documents.
  if (textSource !== 'value' || text.includes('\n') || PROSE_LABEL.test(controlName)) return false
  const id = controlId.replace(/([a-z])(?=[A-Z])/g, '$1 ').toLowerCase()
  return CODE_LABEL.test(controlName) || CODE_ID.test(id)
}
