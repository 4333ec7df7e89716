/*
 * Signs requests, verifies messages from the platform, encrypts and decrypts fields, and reads
 * certificates and key files. The class holds no state; its methods are static and take their keys
 * as arguments. `generateAuthorization` joins the steps for a request: it draws a timestamp and a
 * nonce, builds the text, signs it and writes the header. Most failures are rethrown with a label
 * by `orFail`, but verifying a signature and validating a certificate report them in their return
 * value.
 */
import {
  constants,
  createDecipheriv,
  privateDecrypt,
  publicEncrypt,
  sign,
  verify,
  X509Certificate,
} from 'node:crypto'
import { readFileSync } from 'node:fs'
import { messageOf } from '@/common/error'
import { generateNonce, generateTimestamp } from './nonce'

/** PEM text, or the bytes of a PEM file. */
export type Pem = string | Buffer

interface RequestToSign {
  method: string
  /** The path with its query, exactly as it is sent. */
  url: string
  mchId: string
  serialNo: string
  privateKey: Pem
  body?: string
}

interface SignedMessage {
  timestamp: string | number
  nonce: string
  /** Exactly as it was received. */
  body: string
  /**
   * In base64, as the header carries it.
   */
  signature: string
  /** A public key, or the certificate that holds it. */
  platformPublicKey: string
}

const GCM_TAG_LENGTH = 16
/**
 * Shared by both directions, since decryption fails if the padding or the hash differs from that
 * used to encrypt.
 */
const OAEP = { padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: 'sha1' }

/**
 * The last line gets its newline too, so an empty body still adds one: `n` and an empty body give
 * `n\n\n`.
 */
const asLines = (...lines: (string | number)[]) => lines.map((line) => `${line}\n`).join('')

/**
 * Keeps the original error as `cause` behind the labelled message. The work must be synchronous,
 * as a rejected promise would slip past the `catch`.
 */
function orFail<T>(failure: string, work: () => T): T {
  try {
    return work()
  } catch (cause) {
    throw new Error(`${failure}: ${messageOf(cause)}`, { cause })
  }
}

/** The cryptography of version 3 of WeChat Pay's merchant API. */
export class WechatPayV3Signer {
  static buildSignMessage(
    method: string,
    url: string,
    timestamp: number,
    nonce: string,
    body: string,
  ): string {
    return asLines(method, url, timestamp, nonce, body)
  }

  static sign(message: string, privateKey: Pem): string {
    // The inner `sign` is the imported function, not this method.
    return orFail('签名失败', () =>
      sign('sha256', Buffer.from(message), privateKey).toString('base64'),
    )
  }

  static buildAuthorizationHeader(
    mchId: string,
    serialNo: string,
    signature: string,
    nonce: string,
    timestamp: number,
  ): string {
    const values = { mchid: mchId, serial_no: serialNo, nonce_str: nonce, timestamp, signature }
    const pairs = Object.entries(values).map(([name, value]) => `${name}="${value}"`)
    return `WECHATPAY2-SHA256-RSA2048 ${pairs.join(',')}`
  }

  /**
   * The timestamp and nonce in the header must be the ones that were signed, so they are drawn
   * once and used for both.
   */
  static generateAuthorization(request: RequestToSign) {
    const { method, url, mchId, serialNo, privateKey, body = '' } = request
    const timestamp = generateTimestamp()
    const nonce = generateNonce()
    const message = this.buildSignMessage(method.toUpperCase(), url, timestamp, nonce, body)
    const signed = this.sign(message, privateKey)
    const authorization = this.buildAuthorizationHeader(mchId, serialNo, signed, nonce, timestamp)
    return { authorization, timestamp, nonce }
  }

  static verifySignature({ timestamp, nonce, body, signature, platformPublicKey }: SignedMessage) {
    try {
      // Messages from the platform are signed over three lines, without the method and path that a
      // request has.
      const message = Buffer.from(asLines(timestamp, nonce, body))
      return verify('sha256', message, platformPublicKey, Buffer.from(signature, 'base64'))
    } catch (error) {
      console.error('验签失败:', error)
      return false
    }
  }

  /**
   * OAEP limits the length: a 2048-bit key with SHA-1 takes at most 214 bytes.
   */
  static encryptOAEP(plaintext: string, platformKey: string): string {
    return orFail('加密失败', () =>
      publicEncrypt({ key: platformKey, ...OAEP }, Buffer.from(plaintext)).toString('base64'),
    )
  }

  static decryptOAEP(ciphertext: string, privateKey: Pem): string {
    return orFail('解密失败', () =>
      privateDecrypt({ key: privateKey, ...OAEP }, Buffer.from(ciphertext, 'base64')).toString(),
    )
  }

  static decryptAES256GCM(
    associatedData: string,
    nonce: string,
    ciphertext: string,
    apiV3Key: string,
  ): string {
    return orFail('AES-256-GCM解密失败', () => {
      const bytes = Buffer.from(ciphertext, 'base64')
      const decipher = createDecipheriv('aes-256-gcm', apiV3Key, nonce, {
        authTagLength: GCM_TAG_LENGTH,
      })
      // The tag is the tail of the decoded bytes: 17 bytes are 1 of text and 16 of tag. It must be
      // set before `final`, which compares it.
      decipher.setAuthTag(bytes.subarray(-GCM_TAG_LENGTH))
      decipher.setAAD(Buffer.from(associatedData))
      const plain = decipher.update(bytes.subarray(0, -GCM_TAG_LENGTH))
      // `final` throws when the key, nonce, associated data or bytes do not fit the tag, so the
      // text from `update` is not returned unchecked.
      return Buffer.concat([plain, decipher.final()]).toString()
    })
  }

  static readonly generateNonce = generateNonce

  static getCertificateSerialNo(certificate: Pem): string {
    return orFail('解析证书序列号失败', () =>
      new X509Certificate(certificate).serialNumber.toUpperCase(),
    )
  }

  /**
   * Returns the bytes unparsed, so a file that holds no key fails only when it is used.
   */
  static loadPrivateKey(path: string): Buffer {
    return orFail('加载私钥失败', () => readFileSync(path))
  }

  static loadCertificate(path: string): Buffer {
    return orFail('加载证书失败', () => readFileSync(path))
  }

  static validateCertificate(certificate: Pem) {
    try {
      const parsed = new X509Certificate(certificate)
      const { serialNumber, subject, issuer, fingerprint } = parsed
      const [from, to, now] = [new Date(parsed.validFrom), new Date(parsed.validTo), new Date()]
      const period = { validFrom: from.toISOString(), validTo: to.toISOString() }
      const info = { serialNumber, subject, issuer, ...period, fingerprint }
      // Both ends of the period are included. An expired certificate still returns its details,
      // while one that cannot be parsed returns an error instead.
      return { valid: from <= now && now <= to, info }
    } catch (error) {
      return { valid: false, error: messageOf(error) }
    }
  }
}
