import type { FocusSnapshot } from './focus-snapshot.ts'

/** As labels say it, in the languages of the interface. */
export const SECRET_LABEL = new RegExp(
  [
    'pass(?:word|phrase|code|wd|wort)|(?<!\\p{L})(?:pwd?(?!\\p{L})|senha)|kennwort|비밀 ?번호|비번|암호(?!화)|패스워드|パスワード|暗証番号|密[码碼]|contraseña|(?<!\\p{L}|palabras? )clave(?!\\p{L})|mot de passe|парол|รหัสผ่าน|mật khẩu',
    '(?:recovery|seed|secret|security|private|access|network|wi[ -]?fi|wpa2?|api)[ -]?(?:phrase|key|token|question|answer)|(?:복구|시드) ?(?:문구|구문|키)|보안 ?질문|秘密|(?:リカバリー|シード) ?フレーズ|助[記记][词詞]|密保|私[钥鑰]',
    '(?:clé|frase|phrase|pregunta|pergunta|question) (?:de (?:recup|récup|segur|sécur)|semilla|semente|secr|priv|wi[ -]?fi)|(?:wlan|netzwerk|api|sicherheits)[ -]?(?:schlüssel|frage|antwort)|wiederherstellung|сид[ -]?фраз|секретн',
  ].join('|'),
  'iu',
)
const CODE_LABEL = new RegExp(
  [
    'e-?mail|메일|メール|邮[箱件]|郵件|信箱|correo|courriel|почт|อีเมล|thư điện tử',
    'user ?(?:name|id)|log[ -]?in|sign[ -]?in|tài khoản|아이디|사용자 ?(?:이름|명|id)|ユーザー(?:名|id)|用户名|使用者名稱|benutzer|anmeldename|usuario|usuário|utilisateur|identifiant|логин|имя пользователя|ชื่อผู้ใช้|tên (?:đăng nhập|người dùng)',
    'add?ress|주소|アドレス|地址|dirección|endereço|адрес|ที่อยู่|địa chỉ|\\burl\\b|\\blink|링크|リンク|链接|連結|enlace|\\blien|ссылк|ลิงก์|liên kết',
    'code\\b|\\b(?:otp|pin|cv[cv]|iban|bic|ssn)\\b|코드|コード|验证码|驗證碼|código|(?<!\\p{L})(?:код|инн|mã)(?!\\p{L})|รหัส',
    // Of cards, accounts, papers and people
    'number|번호|番号|[号號]|número|numéro|nummer|номер|เลข|(?<!\\p{L})số(?!\\p{L})|계좌|口座|bank account|compte bancaire',
    'credit card|신용 ?카드|信用卡|クレジット|tarjeta|carte (?:bancaire|de crédit)|kreditkarte|cartão de|cuenta bancaria|bankleitzahl|账户|帳戶',
    'pass(?:e?port|aporte)|pasaporte|reisepass|паспорт|여권|パスポート|[护護]照|hộ chiếu|social security|driv\\S+ licen|면허|免許証|マイナンバー|身[份分][证證]|ausweis|führerschein|identidad|identité|căn cước|снилс|\\b(?:dni|nie|nif|cpf|cnpj)\\b',
    '\\b(?:tele)?phone|\\btel\\b|móvil|celular|핸드폰|携帯|手機|téléphone|전화|휴대폰|電話|电话|手机|telefon|teléfono|телефон|โทร|điện thoại',
  ].join('|'),
  'iu',
)
/** "userId", "login_email", "otp-1", "cardNumber", "cc-exp" */
const CODE_ID =
  /(?<![a-z])(?:e?mail|user(?:name|id)?|login|account|url|link|address|otp|code|token|tel|phone|card|cc|cvc|iban|ssn|pin)(?:no|num|number)?\d*(?![a-z])/
/** Two words, or some of a script that no address or code has. */
const WORDS = /\p{L}{2}[\s,]+\p{L}|\P{ASCII}{6}/u

/**
 * Whether what is written there is an address, a user name, a code, or the number of a card, an account, a person or
 * a telephone: no words, whatever they look like, and nobody's business.
 */
export function isFieldForCodes({ controlName = '', controlId = '', textSource, text }: FocusSnapshot): boolean {
  // Editors are named after their documents, and "Reply to this email" is for words.
  if (textSource !== 'value' || text.includes('\n') || WORDS.test(text)) return false
  return CODE_LABEL.test(controlName) || CODE_ID.test(controlId.replace(/([a-z])(?=[A-Z])/g, '$1 ').toLowerCase())
}
